import { isRecord } from '../check.ts';

/** Addresses built into the program. Storage belongs to the origin: whoever changes it leaves everybody's rooms behind. */

/** The web origin on which the pages run, in the desktop window too. Served from the shipped files, never dialled there. */
export const ORIGIN = 'https://app.quendle.invalid';

/** The public web host: invitation links and meeting codes are written with it. */
export const PUBLIC_WEB_HOST = 'quendle.invalid';

/** What stands before the "#" of a link to a board. */
export const BOARD_LINKS = `https://${PUBLIC_WEB_HOST}/j/plosket/`;

/** The web application in which people can keep their key, and approve sign-ins with it. */
export const SIGNER_APP = 'https://signer.quendle.invalid';

/** Where installed copies look for a newer version. */
export const UPDATE_ORIGIN = ORIGIN;

/**
 * Whose signatures they trust: Ed25519 public keys in hex, one for every release and one that is kept offline. Until there
 * are some, copies look for no update.
 */
export const UPDATE_KEYS: readonly string[] = [];

/**
 * Whoever has sent sats to this address wears a ring around their picture. `recipient` is the public key to which the receipts
 * are written. While there is none, nobody is asked for any.
 */
export const DONATIONS = { address: 'quendle@zaps.quendle.invalid', recipient: '' };

/** The servers that a fresh profile uses. A file served beside the page can name others for one run. */
export type Endpoints = {
  readonly relays: readonly string[];
  /** Where public profiles are looked up; on the relays above when a file names none. */
  readonly profileRelays?: readonly string[];
  /** Offered to whoever has not said yet where private messages reach them. */
  readonly inboxRelays?: readonly string[];
  /** Finds people by their names. */
  readonly searchRelay?: string;
  readonly fileServers: readonly string[];
  /** They tell a device how others see its address, which calls need. A file that names none allows none. */
  readonly stunServers?: readonly string[];
  /** Keeps short codes for room links. */
  readonly meetingCodes?: string;
  /** Where people read how to run an agent. */
  readonly agentGuide?: string;
  /** Devices may pass on the calls of others. */
  readonly assist?: true;
  /** At the end of a call its log is written to the console. */
  readonly callLog?: true;
};

export const BUILT_IN_ENDPOINTS: Endpoints = {
  relays: [
    'wss://relay-one.quendle.invalid/',
    'wss://relay-two.quendle.invalid/',
    'wss://relay-three.quendle.invalid/',
  ],
  profileRelays: ['wss://profiles-one.quendle.invalid/', 'wss://profiles-two.quendle.invalid/'],
  inboxRelays: [
    'wss://inbox-one.quendle.invalid/',
    'wss://inbox-two.quendle.invalid/',
    'wss://inbox-three.quendle.invalid/',
  ],
  searchRelay: 'wss://search.quendle.invalid/',
  fileServers: ['https://files.quendle.invalid'],
  stunServers: ['stun:stun.cloudflare.com:3478'],
};

/** Relays of earlier versions, which old links and saved choices still name. */
export const EARLIER_RELAYS = {
  /** Whoever uses exactly these two gets the third as well. */
  pair: ['wss://relay-four.quendle.invalid/', 'wss://relay-five.quendle.invalid/'],
  third: 'wss://relay-six.quendle.invalid/',
  /** Nobody answers there any more. */
  retired: ['wss://relay-zero.quendle.invalid/'],
} as const;

const MOST_SERVERS = 20;

/** The servers named by a file or by the desktop process. One address that cannot be used refuses the whole list. */
export function readEndpoints(value: unknown): Endpoints | null {
  if (!isRecord(value)) return null;
  const relays = readAddresses(value.relays, 'wss:');
  const profileRelays = readAddresses(value.profileRelays ?? value.relays, 'wss:');
  const inboxRelays = readAddresses(value.inboxRelays ?? value.relays, 'wss:');
  const [searchRelay] = readAddresses([value.searchRelay ?? relays?.[0]], 'wss:') ?? [];
  const fileServers = readAddresses(value.fileServers, 'https:');
  const stunServers = value.stunServers ?? [];
  const { meetingCodes, agentGuide, assist, callLog } = value;
  if (!relays || !profileRelays || !inboxRelays || !searchRelay) return null;
  if (!fileServers || !areStunServers(stunServers)) return null;
  if (meetingCodes !== undefined && !isServerAddress(meetingCodes, 'https:')) return null;
  if (agentGuide !== undefined && !isServerAddress(agentGuide, 'https:')) return null;
  return {
    relays,
    ...(value.profileRelays !== undefined && { profileRelays }),
    ...(value.inboxRelays !== undefined && { inboxRelays }),
    ...(value.searchRelay !== undefined && { searchRelay }),
    fileServers,
    ...(stunServers.length > 0 && { stunServers }),
    ...(meetingCodes !== undefined && { meetingCodes }),
    ...(agentGuide !== undefined && { agentGuide }),
    ...(assist === true && { assist }),
    ...(callLog === true && { callLog }),
  };
}

const areStunServers = (value: unknown): value is readonly string[] =>
  Array.isArray(value) && value.length <= MOST_SERVERS && value.every(isStunServer);

const STUN_SERVER = /^stuns?:(?:[\w.-]+|\[[\da-f:.]+\])(?::(\d{1,5}))?$/i;
const HIGHEST_PORT = 65_535;

/** The engine makes no connection at all when one address is malformed. */
export function isStunServer(value: unknown): value is string {
  const [whole, port = '1'] = typeof value === 'string' ? (STUN_SERVER.exec(value) ?? []) : [];
  return whole !== undefined && Number(port) > 0 && Number(port) <= HIGHEST_PORT;
}

function readAddresses(value: unknown, protocol: string): readonly string[] | null {
  if (!Array.isArray(value) || value.length < 1 || value.length > MOST_SERVERS) return null;
  return value.every((address) => isServerAddress(address, protocol)) ? value : null;
}

function isServerAddress(value: unknown, protocol: string): value is string {
  if (typeof value !== 'string' || !URL.canParse(value)) return false;
  const url = new URL(value);
  return url.protocol === protocol && !url.username && !url.password;
}
