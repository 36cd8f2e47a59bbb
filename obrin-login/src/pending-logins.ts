/*
 * Keeps two kinds of unfinished sign-in as JSON text in the login storage, each kind under one key
 * of its own, so there is room for one of each at a time. What is read back passes a parser that
 * checks the fields one by one and gives null when one is missing or unfit. A relay request also
 * runs out while it is read; a redirect is handed over whatever its age, with `createdAt` for the
 * reader to judge.
 */
import { isHexKeyInAnyCase, isRecord } from '../../lib/check.ts';
import { type Clock, nowSeconds, type Seconds } from '../../lib/flow/clock.ts';
import { parseJson } from '../../lib/parse-json.ts';
import { APPROVAL_SECONDS } from './approval-answer.ts';
import { type LoginStorage, OBRIN_LOGIN_KEYS, readText, writeText } from './login-storage.ts';

/** A sign-in for which the person has left the page. */
export type PendingRedirect = {
  readonly challenge: string;
  readonly origin: string;
  readonly appName: string;
  /** In milliseconds. */
  readonly createdAt: number;
};

/** A request to the signer web application. It outlives a reload of the page, so that the same code can still be scanned. */
export type PendingRelayAuth = {
  readonly challenge: string;
  readonly origin: string;
  readonly appName: string;
  readonly relayUrl: string;
  /** Older records have none. */
  readonly relayUrls?: readonly string[];
  /** The key to which the answer is sealed, as hex. */
  readonly sessionSkHex: string;
  /**
   * In seconds, while `createdAt` of a redirect is in milliseconds.
   */
  readonly issuedAt: Seconds;
};

/**
 * Checked on reading only: a record stored with four relays comes back as null.
 */
const MOST_RELAYS = 3;

export const storePendingRedirect = (storage: LoginStorage, pending: PendingRedirect): Promise<void> =>
  writeText(storage, OBRIN_LOGIN_KEYS.pendingRedirect, JSON.stringify(pending));

export const readPendingRedirect = async (storage: LoginStorage): Promise<PendingRedirect | null> =>
  parsePendingRedirect(await readText(storage, OBRIN_LOGIN_KEYS.pendingRedirect));

export const clearPendingRedirect = (storage: LoginStorage): Promise<void> =>
  writeText(storage, OBRIN_LOGIN_KEYS.pendingRedirect, null);

export const storePendingRelayAuth = (storage: LoginStorage, pending: PendingRelayAuth): Promise<void> =>
  writeText(storage, OBRIN_LOGIN_KEYS.pendingRelayAuth, JSON.stringify(pending));

/** Null also for a request whose time is over, which is then forgotten. */
export async function readPendingRelayAuth(storage: LoginStorage, clock: Clock): Promise<PendingRelayAuth | null> {
  const pending = parsePendingRelayAuth(await readText(storage, OBRIN_LOGIN_KEYS.pendingRelayAuth));
  // The last second still counts: a request issued at 1000 is good at 1000 + APPROVAL_SECONDS and
  // forgotten one second later. A record that did not parse also leaves here as null, but stays in
  // the storage.
  if (!pending || nowSeconds(clock) <= pending.issuedAt + APPROVAL_SECONDS) return pending;
  await clearPendingRelayAuth(storage);
  return null;
}

export const clearPendingRelayAuth = (storage: LoginStorage): Promise<void> =>
  writeText(storage, OBRIN_LOGIN_KEYS.pendingRelayAuth, null);

export function parsePendingRedirect(text: string | null): PendingRedirect | null {
  const { challenge, origin, appName, createdAt } = parseRecord(text);
  // An empty app name is refused here, while `parsePendingRelayAuth` lets one pass.
  if (!isHexKeyInAnyCase(challenge) || !isText(origin) || !isText(appName) || !isTime(createdAt)) return null;
  return { challenge, origin, appName, createdAt };
}

export function parsePendingRelayAuth(text: string | null): PendingRelayAuth | null {
  const { challenge, origin, appName, relayUrl, relayUrls, sessionSkHex, issuedAt } = parseRecord(text);
  if (!isHexKeyInAnyCase(challenge) || !isText(origin) || typeof appName !== 'string') return null;
  if (!isText(relayUrl) || !isHexKeyInAnyCase(sessionSkHex) || !isTime(issuedAt)) return null;
  const pending = { challenge, origin, appName, relayUrl, sessionSkHex, issuedAt };
  // A record without the list is whole. One with an unfit list (empty, longer than three, or with
  // an empty string in it) is dropped altogether and does not fall back to `relayUrl`.
  if (relayUrls === undefined) return pending;
  const areRelays = Array.isArray(relayUrls) && relayUrls.length > 0 && relayUrls.length <= MOST_RELAYS;
  return areRelays && relayUrls.every(isText) ? { ...pending, relayUrls } : null;
}

const isText = (value: unknown): value is string => typeof value === 'string' && value !== '';
/**
 * Nothing is converted: the text "5" is no time, nor is NaN, but negative numbers and fractions
 * pass.
 */
const isTime = (value: unknown): value is number => Number.isFinite(value);

function parseRecord(text: string | null): Readonly<Record<string, unknown>> {
  // Whatever is not a record becomes an empty object, so the parsers can take it apart without
  // failing and then refuse it for its missing fields.
  const value = parseJson(text ?? '');
  return isRecord(value) ? value : {};
}
