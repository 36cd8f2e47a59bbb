import { isIP } from 'node:net';
import { RelayError } from './relay-error.ts';

/** The node program takes no more control relays. */
export const MOST_CONTROL_RELAYS = 4;
const LONGEST_URL = 512;
const LONGEST_NAME = 253;
const DOMAIN_NAME = /^(?:[a-z0-9](?:[a-z0-9-]{0,61}[a-z0-9])?\.)+[a-z0-9](?:[a-z0-9-]{0,61}[a-z0-9])?$/;

/** The Nostr relays over which members reach the node, normalised. Throws unless the node can use each of them. */
export function controlRelayList(urls: readonly unknown[]): readonly string[] {
  const relays = urls.map(readControlRelay).filter((url) => url !== null);
  const isRight = relays.length === urls.length && new Set(relays).size === urls.length;
  if (!isRight || urls.length < 1 || urls.length > MOST_CONTROL_RELAYS) throw new RelayError('ERR_CONFIG');
  return relays;
}

/** Picks those of an account's relays that the node can use, as many as it takes. */
export function pickControlRelays(urls: readonly string[]): readonly string[] {
  const relays = new Set(urls.map(readControlRelay).filter((url) => url !== null));
  return [...relays].slice(0, MOST_CONTROL_RELAYS);
}

function readControlRelay(value: unknown): string | null {
  if (typeof value !== 'string' || !URL.canParse(value)) return null;
  const { protocol, username, password, hostname, href } = new URL(value);
  // an empty query or fragment leaves its mark in the address alone
  if (protocol !== 'wss:' || username || password || /[?#]/.test(href)) return null;
  if (isIP(hostname) || hostname.length > LONGEST_NAME || !DOMAIN_NAME.test(hostname)) return null;
  return href.length <= LONGEST_URL ? href : null;
}
