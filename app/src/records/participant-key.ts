import { isHexKey, isRecord } from '../../../lib/check.ts';
import { fromHex, toHex } from '../../../lib/crypto/bytes.ts';
import { newSecretKey } from '../../../lib/crypto/nostr-keys.ts';
import { readRecord, writeRecord } from './records.ts';
import type { PersonStore } from './stores.ts';

const KEY = 'quendle.participant.v1';

/** The key of a person who joins by name alone, or null before the first time. */
export const keptParticipantKey = (store: PersonStore): Uint8Array | null =>
  readRecord(store, KEY, (value) => (isRecord(value) && isHexKey(value.sk) ? fromHex(value.sk) : null));

/** The same, made at the first use. `now` is in whole seconds. */
export function participantKey(store: PersonStore, now: number): Uint8Array {
  const kept = keptParticipantKey(store);
  if (kept) return kept;
  const made = newSecretKey();
  writeRecord(store, KEY, { sk: toHex(made), at: now });
  return made;
}
