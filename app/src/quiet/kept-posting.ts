/*
 * Stores one posting per room under a versioned key and checks its whole shape again on reading,
 * so that a damaged record comes back as null and not half filled.
 */
import { isRecord, isWholeNumber } from '../../../lib/check.ts';
import type { KeptPosting } from '../../../lib/quiet/posting.ts';
import { readRecord, writeRecord } from '../records/records.ts';
import type { PersonStore } from '../records/stores.ts';

const QUIET = 'quendle.quiet.v1.';

/** What this device has sent last in a quiet room. What waits there is in the outbox. */
export const keptPosting = (store: PersonStore, roomId: string): KeptPosting | null =>
  readRecord(store, QUIET + roomId, readPosting);

export const keepPosting = (store: PersonStore, roomId: string, posting: KeptPosting): void =>
  writeRecord(store, QUIET + roomId, posting);

function readPosting(value: unknown): KeptPosting | null {
  if (!isRecord(value) || !isRecord(value.used)) return null;
  const { slot, used } = value;
  const { hour, counters } = used;
  if (!isWholeNumber(slot) || !isWholeNumber(hour)) return null;
  // An empty list of counters passes. The posting is rebuilt from the checked fields alone, so
  // whatever else lay in the record is dropped.
  return Array.isArray(counters) && counters.every(isWholeNumber) ? { slot, used: { hour, counters } } : null;
}
