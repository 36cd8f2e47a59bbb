import { isSafeRelayUrl, normalizeRelayUrl } from '../../nostr/relay-url.ts';

/**
 * Two lists that a room's authority signs and every member uses. Each address is valid in only one spelling, so that all
 * devices have exactly the same list.
 */
const MAX_ROOM_RELAYS = 8;
const MAX_STORAGE_NODES = 8;
const MAX_NODE_URL_LENGTH = 256;
const MAX_HOST_LENGTH = 253;
const HIGHEST_PORT = 65_535;

/** Returns a copy, or throws what is wrong with the list. */
export function checkRoomRelays(list: unknown): readonly string[] {
  if (!Array.isArray(list) || list.length === 0) throw new Error('a room relay list needs at least one relay');
  if (list.length > MAX_ROOM_RELAYS) throw new Error(`a room can list at most ${MAX_ROOM_RELAYS} relays`);
  for (const relay of list) {
    if (isCanonicalRoomRelay(relay)) continue;
    const rule = 'room relays must be wss:// URLs (ws:// only on localhost) in canonical form, without credentials';
    throw new Error(`${rule}: ${relay}`);
  }
  if (new Set(list).size < list.length) throw new Error('room relays must not repeat');
  return [...list];
}

export const isRoomRelayList = (value: unknown): value is readonly string[] => passes(checkRoomRelays, value);

function isCanonicalRoomRelay(value: unknown): boolean {
  if (typeof value !== 'string' || !isSafeRelayUrl(value)) return false;
  const { username, password } = new URL(value);
  return !username && !password && normalizeRelayUrl(value) === value;
}

/** Checks the servers on which a room keeps its files. Returns a copy, or throws what is wrong with the list. */
export function checkStorageNodes(list: unknown): readonly string[] {
  if (!Array.isArray(list)) throw new Error('storage nodes must be a list');
  if (list.length > MAX_STORAGE_NODES) throw new Error(`a room can list at most ${MAX_STORAGE_NODES} storage nodes`);
  const hosts = new Set<string>();
  for (const node of list) {
    const host = nodeHostOf(node);
    if (host === null) {
      const rule = 'storage nodes must be canonical node URLs (https, or http only on this machine)';
      throw new Error(`${rule}: ${node}`);
    }
    if (hosts.has(host)) throw new Error(`storage nodes must not share a host name: ${host}`);
    hosts.add(host);
  }
  return [...list];
}

export const isStorageNodeList = (value: unknown): value is readonly string[] => passes(checkStorageNodes, value);

const NODE_URL = /^(https?):\/\/([a-z0-9.-]+)(?::([1-9][0-9]{0,4}))?((?:\/[\w.~-]+)*)$/;
const DEFAULT_PORT: Readonly<Record<string, string>> = { https: '443', http: '80' };
const HOST_LABEL = /^(?!-)[a-z0-9-]{1,63}(?<!-)$/;
const IPV4 = /^(?:(?:25[0-5]|2[0-4]\d|1\d\d|[1-9]?\d)(?:\.(?!$)|$)){4}$/;
const ON_THIS_MACHINE = /^(?:localhost|127\.[\d.]+|[a-z2-7]{56}\.onion)$/;

/** The host name of a canonical node address. Null for any other text. */
export function nodeHostOf(value: unknown): string | null {
  if (typeof value !== 'string' || value.length > MAX_NODE_URL_LENGTH) return null;
  const [, scheme = '', host = '', port, path = ''] = NODE_URL.exec(value) ?? [];
  if (!isHost(host) || (scheme === 'http' && !ON_THIS_MACHINE.test(host))) return null;
  if (port !== undefined && (port === DEFAULT_PORT[scheme] || Number(port) > HIGHEST_PORT)) return null;
  return path.split('/').some((segment) => segment === '.' || segment === '..') ? null : host;
}

function isHost(host: string): boolean {
  const labels = host.split('.');
  if (host.length > MAX_HOST_LENGTH || !labels.every((label) => HOST_LABEL.test(label))) return false;
  // a browser reads such a host as a number, which has only one canonical form
  const isNumber = /^(?:\d+|0x.*)$/.test(labels.at(-1) ?? '');
  return !isNumber || IPV4.test(host);
}

function passes(check: (value: unknown) => unknown, value: unknown): boolean {
  try {
    check(value);
    return true;
  } catch {
    return false;
  }
}
