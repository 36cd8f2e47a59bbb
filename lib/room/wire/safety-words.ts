import { isHexKeyInAnyCase } from '../../check.ts';
import type { Seconds } from '../../flow/clock.ts';
import { deriveRolePair } from '../../words/check-codes.ts';
import { LABELS } from '../labels.ts';
import { lookOf } from '../name-look.ts';

/** A person whose words were compared with those on this device. */
export type VerifiedRecord = {
  readonly participant: string;
  /** The person's name at that time. May be empty. */
  readonly name: string;
  readonly verifiedAt: Seconds;
};

export type VerificationStatus =
  | { readonly status: 'unknown' }
  | { readonly status: 'verified'; readonly verifiedAt: Seconds }
  /** Another person has the name of a verified one. `expected` is the key of the verified person. */
  | { readonly status: 'key-changed'; readonly verifiedAt: Seconds; readonly expected: string };

const WORDS = { format: 'words', count: 3 } as const;

/**
 * Three words for each of two people, derived from their keys. Both see the same six. When they read them to each other, they
 * know that no third person sits between them with another key.
 */
export function safetyWords(roomKey: Uint8Array, one: string, other: string): ReadonlyMap<string, string> {
  if (roomKey.length !== 32) throw new Error('verification needs the 32-byte room key');
  if (!isHexKeyInAnyCase(one) || !isHexKeyInAnyCase(other))
    throw new Error('verification needs two 64-hex participant keys');
  const [first, second] = [one.toLowerCase(), other.toLowerCase()].sort() as [string, string];
  if (first === second) throw new Error('a participant cannot verify against itself');
  return deriveRolePair(roomKey, [LABELS.verify, first, second].join(':'), [first, second], 0, WORDS);
}

export function verificationStatus(
  verified: readonly VerifiedRecord[],
  participant: string,
  name: string,
): VerificationStatus {
  const known = verified.find((record) => record.participant === participant.toLowerCase());
  if (known) return { status: 'verified', verifiedAt: known.verifiedAt };
  const { seen } = lookOf(name);
  const [namesake] = verified
    .filter((record) => seen !== '' && lookOf(record.name).seen === seen)
    .sort((a, b) => b.verifiedAt - a.verifiedAt);
  return namesake
    ? { status: 'key-changed', verifiedAt: namesake.verifiedAt, expected: namesake.participant }
    : { status: 'unknown' };
}
