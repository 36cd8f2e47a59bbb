import { isRecord } from '../check.ts';
import { isThisComputer } from '../this-computer.ts';
import type { RelayDescription } from './transport.ts';

export const MAX_POOL_RELAYS = 16;
export const LONGEST_URL = 2048;

const UNSAFE = 'use a wss:// relay URL (ws:// is allowed only on localhost)';

/** Names that no person can own, so other computers find nothing by them. */
const NAME_OF_NOBODY = /\.(?:example|invalid|localhost|test)$/;

/** Whether all relays run on this computer, as the one that `npm start` brings. Other computers find nothing on them. */
export function areOnThisComputer(relays: readonly string[]): boolean {
  const hosts = relays.flatMap((url) => (url.startsWith('wss:') && URL.canParse(url) ? new URL(url).hostname : []));
  return hosts.length === relays.length && hosts.some(isThisComputer) && !hosts.some(isFoundByOthers);
}

/** Whether any of the relays may run on another computer. */
export const areElsewhere = (relays: readonly string[]): boolean =>
  relays.some((url) => URL.canParse(url) && isFoundByOthers(new URL(url).hostname));

const isFoundByOthers = (host: string): boolean => !isThisComputer(host) && !NAME_OF_NOBODY.test(host);

/** May throw a sentence of its own for an address that is not. */
export type IsSafe = (url: string) => boolean;

/**
 * Writes each address in one form, so that a relay has the same key everywhere. Signed relay lists of other people are compared
 * with it.
 */
export function normalizeRelayUrl(text: string): string {
  const whole = text.includes('://') ? text : `wss://${text}`;
  if (!URL.canParse(whole)) throw new Error(`Invalid URL: ${whole}`);
  const url = new URL(whole);
  if (url.protocol === 'http:') url.protocol = 'ws:';
  if (url.protocol === 'https:') url.protocol = 'wss:';
  url.pathname = url.pathname.replace(/\/+/g, '/').replace(/\/$/, '');
  url.searchParams.sort();
  url.hash = '';
  return url.href;
}

/** For keys and comparisons. A text that is not an address stays as it is. */
export function normalizeRelayUrlOrText(text: string): string {
  try {
    return normalizeRelayUrl(text);
  } catch {
    return text;
  }
}

export function isSafeRelayUrl(value: unknown): value is string {
  if (typeof value !== 'string' || value.length > LONGEST_URL || !URL.canParse(value)) return false;
  const { protocol, hostname } = new URL(value);
  return protocol === 'wss:' || (protocol === 'ws:' && isThisComputer(hostname));
}

/**
 * Accepts addresses (to read and write) or whole entries, and returns them normalised in the same order. Throws the sentence
 * that is shown.
 */
export function checkRelayList(list: readonly unknown[], isSafe: IsSafe = isSafeRelayUrl): readonly RelayDescription[] {
  if (list.length === 0) throw new Error('at least one relay is required');
  if (list.length > MAX_POOL_RELAYS) throw new Error(`use at most ${MAX_POOL_RELAYS} relays`);
  const seen = new Set<string>();
  return list.map((item) => {
    const entry = checkEntry(typeof item === 'string' ? { url: item, read: true, write: true } : item, isSafe);
    if (seen.has(entry.url)) throw new Error('that relay is already in the list');
    seen.add(entry.url);
    return entry;
  });
}

function checkEntry(entry: unknown, isSafe: IsSafe = isSafeRelayUrl): RelayDescription {
  if (!isRecord(entry) || typeof entry.url !== 'string') throw new Error(UNSAFE);
  const { read, write, circle } = entry;
  const text = entry.url.trim();
  if (!isSafe(text)) throw new Error(UNSAFE);
  checkPlainUrl(new URL(text));
  if (typeof read !== 'boolean' || typeof write !== 'boolean' || !(read || write)) {
    throw new Error('each relay must allow reading or writing');
  }
  return { url: normalizeRelayUrl(text), read, write, ...(circle === true && { circle }) };
}

export function checkPlainUrl({ username, password, hash }: URL): void {
  if (username || password || hash) throw new Error('relay URLs cannot contain credentials or fragments');
}

/** Normalises a single address. Throws the sentence that is shown. */
export const checkRelayUrl = (text: string): string => checkEntry({ url: text, read: true, write: true }).url;

/** The normalised address of a relay that may be dialled, or null. */
export function cleanRelayUrl(value: unknown): string | null {
  if (typeof value !== 'string') return null;
  try {
    return checkRelayUrl(value);
  } catch {
    return null;
  }
}

/** The addresses of the list that may be dialled, normalised, in the same order and without repeats. */
export function cleanRelayUrls(list: readonly unknown[]): readonly string[] {
  return [...new Set(list.map(cleanRelayUrl).filter((url) => url !== null))];
}
