import { isHexKeyInAnyCase } from '../../check.ts';
import { concatBytes, utf8 } from '../../crypto/bytes.ts';
import { hmacSha256 } from '../../crypto/hash.ts';
import { PASSWORD_WORD_LIST } from '../../words/word-list.ts';
import { LABELS } from '../labels.ts';

/** A person whose words were compared with what this device showed. */
export type VerifiedRecord = {
  readonly participant: string;
  /** As they were called then. May be empty. */
  readonly name: string;
  /** Whole seconds. */
  readonly verifiedAt: number;
};

export type VerificationStatus =
  | { readonly status: 'unknown' }
  | { readonly status: 'verified'; readonly verifiedAt: number }
  /** Somebody else bears the name of a verified person. `expected` is that person's key. */
  | { readonly status: 'key-changed'; readonly verifiedAt: number; readonly expected: string };

const WORDS_EACH = 3;
const COUNTER = new Uint8Array(4);

/**
 * Three words for each of two people, by their keys. Both see the same six: when they read them to each other, nobody stands
 * between them under another key.
 */
export function safetyWords(roomKey: Uint8Array, one: string, other: string): ReadonlyMap<string, string> {
  if (roomKey.length !== 32) throw new Error('verification needs the 32-byte room key');
  if (!isHexKeyInAnyCase(one) || !isHexKeyInAnyCase(other))
    throw new Error('verification needs two 64-hex participant keys');
  const pair = [one.toLowerCase(), other.toLowerCase()].sort();
  if (pair[0] === pair[1]) throw new Error('a participant cannot verify against itself');

  const context = ['pair', [LABELS.verify, ...pair].join(':')];
  return new Map(
    pair.map((participant) => {
      const code = hmacSha256(roomKey, concatBytes(utf8([...context, participant].join('\0')), COUNTER));
      return [participant, wordsOf(code)];
    }),
  );
}

function wordsOf(code: Uint8Array): string {
  const list = PASSWORD_WORD_LIST.split('\n');
  const view = new DataView(code.buffer, code.byteOffset);
  return Array.from({ length: WORDS_EACH }, (_, index) => list[view.getUint16(index * 2) % list.length]).join(' ');
}

export function verificationStatus(
  verified: readonly VerifiedRecord[],
  participant: string,
  name: string,
): VerificationStatus {
  const known = verified.find((record) => record.participant === participant.toLowerCase());
  if (known) return { status: 'verified', verifiedAt: known.verifiedAt };
  const called = plain(name);
  const [namesake] = verified
    .filter((record) => called !== '' && plain(record.name) === called)
    .sort((a, b) => b.verifiedAt - a.verifiedAt);
  return namesake
    ? { status: 'key-changed', verifiedAt: namesake.verifiedAt, expected: namesake.participant }
    : { status: 'unknown' };
}

const plain = (name: string) => name.trim().toLowerCase();
