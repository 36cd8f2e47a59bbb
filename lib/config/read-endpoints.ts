import { isHexKey, isRecord } from '../check.ts';
import { normaliseLightningAddress } from '../lightning-address.ts';
import { BUILT_IN_ENDPOINTS, type Endpoints, isStunServer } from './endpoints.ts';

/**
 * `endpoints.json` lies in the root of the checkout for the build, and beside the pages that are served.
 * `{ "host": "chat.example.org" }` is enough: the rest is built in. A file that names `relays` is complete, so that a group
 * which wants to stay among its own servers never ends up on public ones.
 */
export type EndpointsFile = Endpoints & {
  /** Where installed copies look for a newer version, and whose signatures they trust. Only packages are made with it. */
  readonly updates?: { readonly origin: string; readonly keys: readonly string[] };
};

type Field = { readonly accepts: (value: unknown) => boolean; readonly what: string };

const MOST_SERVERS = 20;

const isAddress = (value: unknown, protocol: string): value is string => {
  if (typeof value !== 'string' || !URL.canParse(value)) return false;
  const url = new URL(value);
  return url.protocol === protocol && !url.username && !url.password;
};
const isListOf = (value: unknown, accepts: (each: unknown) => boolean): boolean =>
  Array.isArray(value) && value.length <= MOST_SERVERS && value.every(accepts);
const isZaps = (value: unknown): boolean =>
  isRecord(value) &&
  typeof value.address === 'string' &&
  normaliseLightningAddress(value.address) !== null &&
  isHexKey(value.recipient);
const isUpdates = (value: unknown): boolean =>
  isRecord(value) && isAddress(value.origin, 'https:') && isListOf(value.keys, isHexKey);

const list = (protocol: string): Field => ({
  accepts: (value) => isListOf(value, (each) => isAddress(each, protocol)) && (value as unknown[]).length > 0,
  what: `a list of addresses that begin with ${protocol}//`,
});
const address = (protocol: string): Field => ({
  accepts: (value) => isAddress(value, protocol),
  what: `an address that begins with ${protocol}//`,
});
const choice: Field = { accepts: (value) => typeof value === 'boolean', what: 'true or false' };

const FIELDS: Readonly<Record<keyof EndpointsFile, Field>> = {
  host: {
    accepts: (value) => readHost(value) !== null,
    what: 'the name of a host that serves https, such as "chat.example.org", without a path or a password',
  },
  relays: list('wss:'),
  profileRelays: list('wss:'),
  inboxRelays: list('wss:'),
  searchRelay: address('wss:'),
  fileServers: list('https:'),
  stunServers: {
    accepts: (value) => isListOf(value, isStunServer),
    what: 'a list such as ["stun:stun.example.org:3478"]',
  },
  meetingCodes: address('https:'),
  agentGuide: address('https:'),
  signerApp: address('https:'),
  reports: address('https:'),
  zaps: { accepts: isZaps, what: 'an "address" such as "ann@example.org" and a "recipient", a public key in hex' },
  updates: {
    accepts: isUpdates,
    what: 'an "origin" that begins with https:// and "keys", a list of public keys in hex',
  },
  assist: choice,
  callLog: choice,
};

/** What is wrong with the file, as a sentence that names the field. Null when nothing is. */
export function mistakeInEndpoints(file: unknown): string | null {
  if (!isRecord(file)) return 'It has to hold one JSON object.';
  for (const [name, value] of Object.entries(file)) {
    if (!isField(name)) return `There is no field "${name}".`;
    const { accepts, what } = FIELDS[name];
    if (!accepts(value)) return `"${name}" has to be ${what}.`;
  }
  return file.relays && !file.fileServers ? 'A file that names "relays" has to name "fileServers" as well.' : null;
}

/** One address that cannot be used refuses the whole file. */
export function readEndpoints(file: unknown): Endpoints | null {
  if (!isRecord(file)) return null;
  const isComplete = file.relays !== undefined;
  // beside a list of relays other programs may keep what they like; without one, a field that is misspelt could be that list
  const known = isComplete ? Object.fromEntries(Object.entries(file).filter(([name]) => isField(name))) : file;
  if (mistakeInEndpoints(known) !== null) return null;
  const { updates: _, ...named } = known as EndpointsFile;
  const host = readHost(named.host);
  // what is asked of it follows after a slash
  const signerApp = named.signerApp?.replace(/\/+$/, '');
  return Object.assign(
    isComplete ? {} : { ...BUILT_IN_ENDPOINTS },
    named,
    host && { host },
    signerApp && { signerApp },
  );
}

const isField = (name: string): name is keyof EndpointsFile => Object.hasOwn(FIELDS, name);

/** The host alone, also of one that was written as a whole address. */
function readHost(value: unknown): string | null {
  if (typeof value !== 'string') return null;
  const whole = value.includes('://') ? value : `https://${value}`;
  if (!isAddress(whole, 'https:')) return null;
  const { host, pathname, search, hash } = new URL(whole);
  return pathname === '/' && !search && !hash ? host : null;
}
