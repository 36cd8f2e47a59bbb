import { isHexKeyInAnyCase, isRecord, isWholeNumber } from '../../../lib/check.ts';
import { fromHex } from '../../../lib/crypto/bytes.ts';
import { verifyDigest } from '../../../lib/crypto/nostr-keys.ts';
import { eventId, type NostrEvent } from '../../../lib/nostr/event.ts';

/**
 * That a verifier has seen somebody of this age. It names no holder and answers no request, so whoever got hold of one can show
 * it: nothing may ever be allowed or refused on the strength of it.
 */
export type AgeCredential = NostrEvent;

const AGE_RANGES = ['0-3', '4-7', '8-12', '13-17', '18+'] as const;
export type AgeRange = (typeof AGE_RANGES)[number];

const CREDENTIAL_KIND = 30_470;
const NEEDED_TAGS = ['tier', 'age-range', 'entity-type'];
const MOST_TAGS = 100;
const LONGEST_PART = 1024;
const LONGEST_CONTENT = 65_536;
const SIGNATURE = /^[0-9a-f]{128}$/i;

export const isAgeRange = (value: unknown): value is AgeRange => AGE_RANGES.includes(value as AgeRange);

/** Somebody who is grown up is no child: only the very same range counts. */
export const ageRangeSatisfies = (range: string | null, required: AgeRange): boolean => range === required;

/** Whether a verifier has signed it as it is. */
export function verifyAgeCredential(value: unknown): value is AgeCredential {
  if (!isRecord(value) || value.kind !== CREDENTIAL_KIND) return false;
  const { id, pubkey, created_at, tags, content, sig } = value;
  if (!isHexKeyInAnyCase(id) || !isHexKeyInAnyCase(pubkey) || typeof sig !== 'string' || !SIGNATURE.test(sig))
    return false;
  if (!isWholeNumber(created_at) || typeof content !== 'string' || content.length > LONGEST_CONTENT) return false;
  if (!Array.isArray(tags) || tags.length > MOST_TAGS || !tags.every(isTag)) return false;
  if (!NEEDED_TAGS.every((name) => tags.some((tag) => tag[0] === name))) return false;
  const signed = eventId({ pubkey, created_at, kind: CREDENTIAL_KIND, tags, content });
  return signed === id.toLowerCase() && verifyDigest(sig.toLowerCase(), fromHex(signed), pubkey.toLowerCase());
}

const isTag = (value: unknown): value is readonly string[] =>
  Array.isArray(value) && value.every((part) => typeof part === 'string' && part.length <= LONGEST_PART);
