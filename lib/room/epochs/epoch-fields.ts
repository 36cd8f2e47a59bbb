import { isHexKeyInAnyCase, isRecord } from '../../check.ts';
import { fromBase64url } from '../../crypto/bytes.ts';
import type { Seconds } from '../../flow/clock.ts';
import type { NostrEvent } from '../../nostr/event.ts';

/** The parts that rekeys, requests and grants share. Writers throw, and readers return null. */

const SECRET_BYTES = 32;
/**
 * Requests and grants are valid only for a moment. Older ones could be replayed, and so could those of clocks that are this far
 * ahead.
 */
export const MOST_SECONDS_APART = 90;

export function requireSecret(bytes: Uint8Array, what: string): void {
  if (bytes.length !== SECRET_BYTES) throw new Error(`${what} must be 32 bytes`);
}

export function requireKey(key: string, what: string): string {
  if (!isHexKeyInAnyCase(key)) throw new Error(`${what} must be 32-byte hex`);
  return key.toLowerCase();
}

/** Returns the keys in lower case, sorted and without repeats. */
export const requireKeys = (keys: Iterable<string>, what: string): string[] =>
  sortKeys([...keys].map((key) => requireKey(key, what)));

export const readKeys = (value: unknown): string[] | null =>
  Array.isArray(value) && value.every(isHexKeyInAnyCase) ? sortKeys(value.map((key) => key.toLowerCase())) : null;

export const sortKeys = (keys: Iterable<string>): string[] => [...new Set(keys)].sort();

export function readSecret(value: unknown): Uint8Array | null {
  try {
    const bytes = typeof value === 'string' ? fromBase64url(value) : null;
    return bytes?.length === SECRET_BYTES ? bytes : null;
  } catch {
    return null;
  }
}

/** Opens a sealed text and reads the version 1 object in it. */
export function openBody(decrypt: () => string): Readonly<Record<string, unknown>> | null {
  try {
    const body: unknown = JSON.parse(decrypt());
    return isRecord(body) && body.v === 1 ? body : null;
  } catch {
    return null;
  }
}

export const isTimely = ({ created_at }: NostrEvent, now: Seconds): boolean =>
  Math.abs(now - created_at) <= MOST_SECONDS_APART;
