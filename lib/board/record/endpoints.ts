import { utf8 } from '../../crypto/bytes.ts';
import { isThisComputer } from '../../this-computer.ts';

export type EndpointKind = 'relay' | 'server';

const SCHEMES = {
  relay: { safe: 'wss:', local: 'ws:' },
  server: { safe: 'https:', local: 'http:' },
} as const;

const MOST_ENDPOINTS = 8;
const MOST_ENDPOINT_BYTES = 100;

/**
 * Gives the one text for the address of a relay or file server on a board, or null. Unlike the relay pool's addresses, it keeps a last
 * slash.
 */
export function canonicalEndpoint(address: unknown, kind: EndpointKind): string | null {
  if (typeof address !== 'string' || !URL.canParse(address)) return null;
  const { href, protocol, hostname, username, password } = new URL(address);
  const { safe, local } = SCHEMES[kind];
  if (protocol !== safe && !(protocol === local && isThisComputer(hostname))) return null;
  if (username || password || href.includes('#')) return null;
  return utf8(href).length <= MOST_ENDPOINT_BYTES ? href : null;
}

/** Whether the list has up to eight different addresses, each in its one text. */
export const isEndpointList = (list: unknown, kind: EndpointKind, fewest: number): list is readonly string[] =>
  Array.isArray(list) &&
  list.length >= fewest &&
  list.length <= MOST_ENDPOINTS &&
  new Set(list).size === list.length &&
  list.every((address) => canonicalEndpoint(address, kind) === address);
