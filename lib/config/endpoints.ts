/** Addresses built into the program. Storage belongs to the origin: whoever changes it leaves everybody's rooms behind. */

/** The web origin on which the pages run, in the desktop window too. Served from the shipped files, never dialled there. */
export const ORIGIN = 'https://app.quendle.invalid';

/** The public web host: invitation links and meeting codes are written with it. */
export const PUBLIC_WEB_HOST = 'quendle.invalid';

/** What stands before the "#" of a link to a board. */
export const BOARD_LINKS = `https://${PUBLIC_WEB_HOST}/j/plosket/`;

/** Where installed copies look for a newer version. */
export const UPDATE_ORIGIN = ORIGIN;

/**
 * Whose signatures they trust: Ed25519 public keys in hex, one for every release and one that is kept offline. Until there
 * are some, copies look for no update.
 */
export const UPDATE_KEYS: readonly string[] = [];

/**
 * The servers that a fresh profile uses, and the addresses of the group or publisher that hands the program out. They come from
 * `endpoints.json` (`read-endpoints.ts`).
 */
export type Endpoints = {
  /** Serves the pages to browsers: links lead there. Without one they open in the program alone. */
  readonly host?: string;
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
  /** The web application in which people can keep their key, and approve sign-ins with it. */
  readonly signerApp?: string;
  /** Where people report abuse. */
  readonly reports?: string;
  /** Whoever has sent sats to this address wears a ring. `recipient` is the public key to which the receipts are written. */
  readonly zaps?: { readonly address: string; readonly recipient: string };
  /** Devices may pass on the calls of others. */
  readonly assist?: boolean;
  /** At the end of a call its log is written to the console. */
  readonly callLog?: boolean;
};

/** Public servers that others run. `npm run try-servers` shows whether they still do what the program needs of them. */
export const BUILT_IN_ENDPOINTS: Endpoints = {
  relays: ['wss://nos.lol/', 'wss://relay.primal.net/', 'wss://nostr-01.yakihonne.com/'],
  profileRelays: ['wss://purplepag.es/', 'wss://relay.primal.net/'],
  // the first one gives private messages to their reader alone
  inboxRelays: ['wss://auth.nostr1.com/', 'wss://nos.lol/', 'wss://relay.ditto.pub/'],
  searchRelay: 'wss://search.nos.today/',
  // one after the other is offered when a server refuses a file
  fileServers: ['https://cdn.hzrd149.com', 'https://files.sovbit.host', 'https://blossom.yakihonne.com'],
  stunServers: ['stun:stun.cloudflare.com:3478'],
};

/**
 * Could take the place of one that closes. The file server forgets within a day what is not fetched.
 *
 * Not to be used: relay.damus.io, relay.snort.social and offchain.pub lose much, and blossom.primal.net, blossom.band,
 * nostr.build and 24242.io refuse encrypted files.
 */
export const SERVERS_IN_RESERVE = {
  relays: ['wss://relay.nostr.wirednet.jp/', 'wss://nostr.sathoarder.com/'],
  searchRelay: 'wss://relay.ditto.pub/',
  fileServers: ['https://nostr.download'],
};

/** Relays of earlier versions, which old links and saved choices still name. */
export const EARLIER_RELAYS = {
  /** Whoever uses exactly these two gets the third as well. */
  pair: ['wss://relay-four.quendle.invalid/', 'wss://relay-five.quendle.invalid/'],
  third: 'wss://relay-six.quendle.invalid/',
  /** Nobody answers there any more. */
  retired: ['wss://relay-zero.quendle.invalid/'],
} as const;

const STUN_SERVER = /^stuns?:(?:[\w.-]+|\[[\da-f:.]+\])(?::(\d{1,5}))?$/i;
const HIGHEST_PORT = 65_535;

/** The engine makes no connection at all when one address is malformed. */
export function isStunServer(value: unknown): value is string {
  const [whole, port = '1'] = typeof value === 'string' ? (STUN_SERVER.exec(value) ?? []) : [];
  return whole !== undefined && Number(port) > 0 && Number(port) <= HIGHEST_PORT;
}
