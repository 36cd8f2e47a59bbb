/*
 * Keeps, for each public key, the name a person had when words were compared and the second it was
 * saved, in a map handed in from outside. Saving writes the new entry and then trims the map to
 * 500 entries. A status is worked out from the whole list each time it is asked for.
 */
import { isRecord, isWholeNumber } from '../../../lib/check.ts';
import { type Clock, nowSeconds } from '../../../lib/flow/clock.ts';
import {
  type VerificationStatus,
  type VerifiedRecord,
  verificationStatus,
} from '../../../lib/room/wire/safety-words.ts';
import type { KeptMap } from '../records/kept-map.ts';

/** With whom the person has compared words on this device. */
export interface VerifiedPeople {
  has(pubkey: string): boolean;
  /** `name` is what the person is called now: somebody else may have taken the name of one who was checked. */
  statusOf(pubkey: string, name: string): VerificationStatus;
  save(pubkey: string, name: string): Promise<void>;
  onChange(listener: () => void): () => void;
}

export type Verified = Pick<VerifiedRecord, 'name' | 'verifiedAt'>;

const MOST = 500;

/**
 * Gives null for a malformed value and copies just these two fields, so extra ones are dropped.
 */
export const readVerified = (value: unknown): Verified | null =>
  isRecord(value) && typeof value.name === 'string' && isWholeNumber(value.verifiedAt)
    ? { name: value.name, verifiedAt: value.verifiedAt }
    : null;

export function createVerifiedPeople(kept: KeptMap<Verified>, clock: Clock): VerifiedPeople {
  const list = () => Array.from(kept.all, ([participant, record]): VerifiedRecord => ({ participant, ...record }));
  return {
    has: (pubkey) => kept.all.has(pubkey),
    statusOf: (pubkey, name) => verificationStatus(list(), pubkey, name),
    async save(pubkey, name) {
      await kept.set(pubkey, { name: name.trim(), verifiedAt: nowSeconds(clock) });
      // Newest first, despite the name: what follows the first 500 is the oldest. With 501
      // entries, one goes.
      const oldest = list().sort((a, b) => b.verifiedAt - a.verifiedAt);
      for (const { participant } of oldest.slice(MOST)) await kept.set(participant, null);
    },
    onChange: kept.onChange,
  };
}
