import { isHexKey, isRecord, isWholeNumber } from '../../../../lib/check.ts';
import { fromHex, toHex, wipe } from '../../../../lib/crypto/bytes.ts';
import { sha256 } from '../../../../lib/crypto/hash.ts';
import type { Seconds } from '../../../../lib/flow/clock.ts';
import { parseJson } from '../../../../lib/parse-json.ts';
import { deriveRolePair } from '../../../../lib/words/check-codes.ts';

/**
 * How two people learn whether each sees the other's own key. Both give chance to the words that they then read to each other:
 *
 *     Ann    request      binds her to a number, without showing it
 *     Ben    acceptance   his number
 *     Ann    reveal       hers
 *
 * Whoever stood between them, with a key of their own to each side, could choose neither number after seeing the other, and so
 * make no two pairs of words alike.
 */
type Between = {
  readonly v: 1;
  /** Of the check. */
  readonly id: string;
  /** The room. */
  readonly context: string;
  readonly from: string;
  readonly to: string;
  readonly createdAt: Seconds;
};

// the order of the fields is that of their hashes
export type CheckRequest = Between & {
  readonly type: 'channel-check-request';
  readonly expiresAt: Seconds;
  readonly commitment: string;
};
export type CheckAcceptance = Between & {
  readonly type: 'channel-check-accept';
  readonly requestHash: string;
  readonly nonce: string;
};
export type CheckReveal = Between & {
  readonly type: 'channel-check-reveal';
  readonly requestHash: string;
  readonly acceptanceHash: string;
  readonly nonce: string;
};
export type CheckMessage = CheckRequest | CheckAcceptance | CheckReveal;

export const LONGEST_CHECK_SECONDS = 600;
const LONGEST_MESSAGE = 2048;
const CHECK_ID = /^[0-9a-f]{32}$/;
const WORDS = { format: 'words', count: 3 } as const;

export function readCheckMessage(text: string): CheckMessage | null {
  return text.length <= LONGEST_MESSAGE ? checkedMessage(parseJson(text)) : null;
}

/** In the order of fields in which it is hashed. */
export function checkedMessage(value: unknown): CheckMessage | null {
  if (!isRecord(value) || value.v !== 1 || typeof value.id !== 'string' || !CHECK_ID.test(value.id)) return null;
  const { id, context, from, to, createdAt, type, expiresAt, commitment, requestHash, acceptanceHash, nonce } = value;
  if (!isHexKey(context) || !isHexKey(from) || !isHexKey(to) || from === to) return null;
  if (!isWholeNumber(createdAt) || createdAt < 0) return null;
  const between = { v: 1, id, context, from, to, createdAt } as const;
  if (type === 'channel-check-request') {
    if (!isWholeNumber(expiresAt) || !isHexKey(commitment)) return null;
    const isTimely = expiresAt > createdAt && expiresAt <= createdAt + LONGEST_CHECK_SECONDS;
    return isTimely ? { ...between, type, expiresAt, commitment } : null;
  }
  if (!isHexKey(requestHash) || !isHexKey(nonce)) return null;
  if (type === 'channel-check-accept') return { ...between, type, requestHash, nonce };
  return type === 'channel-check-reveal' && isHexKey(acceptanceHash)
    ? { ...between, type, requestHash, acceptanceHash, nonce }
    : null;
}

const hashOf = (label: string, ...items: readonly unknown[]): string =>
  toHex(sha256(JSON.stringify([`obrin-contacts:${label}:v1`, ...items])));

export const messageHash = (message: CheckMessage): string => hashOf('channel-message', message);

export const commitmentTo = (
  nonce: string,
  { id, context, from, to }: Pick<Between, 'id' | 'context' | 'from' | 'to'>,
): string => hashOf('channel-commit', id, context, from, to, nonce);

/** Whether this answers that request in time. */
export const accepts = (acceptance: CheckAcceptance, request: CheckRequest): boolean =>
  isBetweenSame(acceptance, request) &&
  acceptance.from === request.to &&
  acceptance.requestHash === messageHash(request) &&
  acceptance.createdAt >= request.createdAt &&
  acceptance.createdAt < request.expiresAt;

/** Whether the one who asked had bound themselves to just this. */
export const reveals = (reveal: CheckReveal, request: CheckRequest, acceptance: CheckAcceptance): boolean =>
  isBetweenSame(reveal, request) &&
  reveal.from === request.from &&
  reveal.requestHash === messageHash(request) &&
  reveal.acceptanceHash === messageHash(acceptance) &&
  commitmentTo(reveal.nonce, request) === request.commitment &&
  reveal.createdAt < request.expiresAt;

const isBetweenSame = (one: Between, other: Between): boolean =>
  one.id === other.id &&
  one.context === other.context &&
  [one.from, one.to].every((key) => key === other.from || key === other.to);

/** What each of the two says, by their keys. */
export function checkWords({ requestHash, acceptanceHash, nonce, from, to }: CheckReveal): ReadonlyMap<string, string> {
  const material = fromHex(hashOf('channel-words-material', requestHash, acceptanceHash, nonce));
  const roles = [from, to].sort() as [string, string];
  const words = deriveRolePair(material, 'obrin-contacts:channel-check:v1', roles, 0, WORDS);
  wipe(material);
  return words;
}
