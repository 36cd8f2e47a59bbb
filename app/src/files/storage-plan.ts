import { isRecord } from '../../../lib/check.ts';
import { BUILT_IN_ENDPOINTS } from '../../../lib/config/endpoints.ts';
import { blossomOrigin, originOrNull } from '../../../lib/files/blossom-address.ts';
import { isThisComputer } from '../../../lib/this-computer.ts';
import { readRecord, writeRecord } from '../records/records.ts';
import type { DeviceStore } from '../records/stores.ts';

/** Where the files of a room go. */

export type PublicFileServer = {
  readonly origin: string;
  /** Where it is known. */
  readonly maxBytes?: number;
};

export const PUBLIC_FILE_SERVERS: readonly PublicFileServer[] = BUILT_IN_ENDPOINTS.fileServers.map((origin) => ({
  origin,
}));

/** How the person came to the server: typed its address, kept the default one, or uses storage of their own. */
export type ServerOrigin = 'typed' | 'default' | 'pellowick';

export type FileServerChoice =
  { readonly mode: 'shared'; readonly origin: string; readonly via: ServerOrigin } | { readonly mode: 'off' };

export type FileDestination<Node = unknown> =
  | { readonly kind: 'group'; readonly nodes: readonly Node[] }
  /** The group has taken its storage back. */
  | { readonly kind: 'withdrawn' }
  /** The home server's private store. */
  | { readonly kind: 'yarnel' }
  /** `cut-off`: the server runs on this computer, and the others in the room do not find it. */
  | { readonly kind: 'off'; readonly reason: 'chosen' | 'no-default' | 'on-node' | 'cut-off' }
  | { readonly kind: 'server'; readonly origin: string; readonly via: ServerOrigin }
  /** Offered, and not yet chosen: nothing goes there before the person has seen where it goes. */
  | { readonly kind: 'default'; readonly origin: string; readonly maxBytes?: number };

export type StorageTerms<Node> = {
  /** None when the room names no storage of its own. */
  readonly roomStorage?: { readonly nodes: readonly Node[] } | null;
  readonly roomUsesYarnel: boolean;
  /** The others in the room are on other computers, and find no server of this one. */
  readonly isCutOff?: boolean;
  readonly store: DeviceStore;
  readonly deployerDefault?: string | undefined;
  readonly publicServers?: readonly PublicFileServer[];
};

export const UPLOADS_OFF_TEXT =
  'File uploads are off on this device. Turn them on in Settings › Privacy › Where files go.';
export const RETIRED_STORAGE_TEXT = 'Quendle no longer sends files to Tavrick’s storage.';

const CHOICE_KEY = 'quendle.file-storage.v1';
/** Counts the changes to what people are told about file servers. */
const DISCLOSURE = 3;
/** Domains of storage that has closed down, with all their subdomains. */
const RETIRED_STORAGE_DOMAINS = ['files-zero.quendle.invalid'];

export function fileStoragePlan<Node>(terms: StorageTerms<Node>): FileDestination<Node> {
  const {
    roomStorage,
    roomUsesYarnel,
    isCutOff = false,
    store,
    deployerDefault,
    publicServers = PUBLIC_FILE_SERVERS,
  } = terms;
  if (roomStorage) {
    return roomStorage.nodes.length > 0 ? { kind: 'group', nodes: roomStorage.nodes } : { kind: 'withdrawn' };
  }
  if (roomUsesYarnel) return { kind: 'yarnel' };
  const choice = sharedFileServerChoice(store);
  if (choice?.mode === 'off') return { kind: 'off', reason: 'chosen' };
  const server = defaultFileServer(deployerDefault, publicServers);
  // a person who took the default agreed to that one server, not to its successor
  const isChosen = choice !== null && (choice.via !== 'default' || choice.origin === server?.origin);
  const plan = isChosen
    ? ({ kind: 'server', origin: choice.origin, via: choice.via } as const)
    : server && ({ kind: 'default', ...server } as const);
  if (!plan) return { kind: 'off', reason: 'no-default' };
  return isCutOff && isThisComputer(new URL(plan.origin).hostname) ? { kind: 'off', reason: 'cut-off' } : plan;
}

export function defaultFileServer(
  deployerDefault: string | undefined,
  publicServers = PUBLIC_FILE_SERVERS,
): { readonly origin: string; readonly maxBytes?: number } | null {
  // the program was told of no server: the file that names a group's own may be unreadable, and public ones are not meant then
  const named = originOrNull(deployerDefault ?? '');
  const origin = named && isRetired(named) ? publicServers[0]?.origin : named;
  if (!origin) return null;
  const listed = publicServers.find((server) => server.origin === origin);
  return { origin, ...(listed?.maxBytes !== undefined && { maxBytes: listed.maxBytes }) };
}

/** Whether the person runs or rents the server: it is neither the default nor one of the public ones. */
export const isOwnServer = (plan: FileDestination): boolean =>
  plan.kind === 'server' &&
  plan.via !== 'default' &&
  !PUBLIC_FILE_SERVERS.some((server) => server.origin === plan.origin);

/** The largest envelope that the server takes, where that is known. Compare `sealedLength` with it, not the file's size. */
export function fileServerLimit(plan: FileDestination, publicServers = PUBLIC_FILE_SERVERS): number | null {
  if (plan.kind === 'default') return plan.maxBytes ?? null;
  if (plan.kind !== 'server') return null;
  return publicServers.find(({ origin }) => origin === plan.origin)?.maxBytes ?? null;
}

/** What the person chose on this device; null for nothing yet. */
export function sharedFileServerChoice(store: DeviceStore): FileServerChoice | null {
  const choice = readRecord(store, CHOICE_KEY, readChoice);
  return choice?.mode === 'shared' && isRetired(choice.origin) ? null : choice;
}

/** Gives the address as it is kept. Throws the sentence to show when files cannot go there. */
export function chooseFileServer(store: DeviceStore, address: string, via: ServerOrigin = 'typed'): string {
  const origin = blossomOrigin(address);
  if (isRetired(origin)) throw new Error(RETIRED_STORAGE_TEXT);
  writeRecord(store, CHOICE_KEY, { mode: 'shared', disclosure: DISCLOSURE, origin, via });
  return origin;
}

export const turnUploadsOff = (store: DeviceStore): void =>
  writeRecord(store, CHOICE_KEY, { mode: 'off', disclosure: DISCLOSURE });

/** True when there was one: the person is told that their files go elsewhere now. */
export function dropRetiredChoice(store: DeviceStore): boolean {
  const choice = readRecord(store, CHOICE_KEY, readChoice);
  if (choice?.mode !== 'shared' || !isRetired(choice.origin)) return false;
  store.remove(CHOICE_KEY);
  return true;
}

const VIAS: readonly unknown[] = ['typed', 'default', 'pellowick'] satisfies readonly ServerOrigin[];

function readChoice(value: unknown): FileServerChoice | null {
  if (!isRecord(value)) return null;
  const { mode, disclosure, origin, via } = value;
  if (disclosure !== 1 && disclosure !== 2 && disclosure !== DISCLOSURE) return null;
  if (mode === 'off') return { mode };
  if (mode !== 'shared' || typeof origin !== 'string' || originOrNull(origin) !== origin) return null;
  // earlier records do not say; people had typed every address then
  if (disclosure !== DISCLOSURE) return { mode, origin, via: 'typed' };
  return VIAS.includes(via) ? { mode, origin, via: via as ServerOrigin } : null;
}

/** Whether an address lies in storage that has closed down. */
export function isRetired(address: string): boolean {
  if (!URL.canParse(address)) return false;
  const { hostname } = new URL(address);
  return RETIRED_STORAGE_DOMAINS.some((domain) => hostname === domain || hostname.endsWith(`.${domain}`));
}
