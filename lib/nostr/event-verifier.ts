import { fromHex } from '../crypto/bytes.ts';
import { verifyDigest } from '../crypto/nostr-keys.ts';
import { eventId, isEphemeralKind, type NostrEvent } from './event.ts';

/** Returns whether an event's id and signature are valid. */
export type EventCheck = (event: NostrEvent) => boolean;

const DEFAULT_CAPACITY = 8192;

/** Checks the signature each time, which takes about a millisecond. */
export const verifyEventUncached: EventCheck = (event) =>
  eventId(event) === event.id && verifyDigest(event.sig, fromHex(event.id), event.pubkey);

/**
 * The same event arrives from several relays, and again after each reconnection. This check remembers the signatures of the latest valid
 * events by their ids: an event that uses a known id for other content or another signature is refused.
 */
export function boundedEventVerifier(capacity = DEFAULT_CAPACITY, check = verifyEventUncached): EventCheck {
  if (!Number.isSafeInteger(capacity) || capacity < 1) {
    throw new Error('Event verification cache size must be a positive integer');
  }
  const verified = new Map<string, string>();
  return (event) => {
    const known = verified.get(event.id);
    // the id is the digest of all but the signature
    if (known !== undefined) return known === event.sig && eventId(event) === event.id;
    if (!check(event)) return false;
    // relays pass these on and keep none, so they do not come again
    if (isEphemeralKind(event.kind)) return true;
    verified.set(event.id, event.sig);
    dropOldest(verified, capacity);
    return true;
  };
}

/**
 * Remembers the whole event instead of its id, because one id can have several valid signatures: two windows may sign the same
 * credential in the same second, and messages carry both copies. Both must stay valid.
 */
export function signatureMemory(capacity: number): EventCheck {
  const verified = new Set<string>();
  return (event) => {
    const text = eventText(event);
    if (verified.has(text)) return true;
    if (!verifyEventUncached(event)) return false;
    verified.add(text);
    dropOldest(verified, capacity);
    return true;
  };
}

/** All seven fields in a fixed order. */
const eventText = ({ id, pubkey, created_at, kind, tags, content, sig }: NostrEvent): string =>
  JSON.stringify([id, pubkey, created_at, kind, tags, content, sig]);

function dropOldest(remembered: Map<string, string> | Set<string>, capacity: number): void {
  if (remembered.size <= capacity) return;
  for (const oldest of remembered.keys()) {
    remembered.delete(oldest);
    return;
  }
}
