import { isHexKey, isRecord } from '../../../lib/check.ts';
import { fromHex, toBase64url, toHex } from '../../../lib/crypto/bytes.ts';
import type { PastScope, PresentScope } from '../../../lib/room/epochs/past-epochs.ts';
import { deriveEpoch } from '../../../lib/room/room-keys.ts';
import { readRoomEpochRecord } from './epoch-records.ts';
import { readAllRecords, readRecord, unlessSealed, writeRecord } from './records.ts';
import type { PersonStore } from './stores.ts';

/**
 * The keys of a room under which this device keeps messages, so that a person can always read again what they have read. It hands
 * on only the secrets in `epoch-records.ts`, which go after a month.
 *
 * Each key has a record of its own, which is there before the first message under it. So two windows that learn of different
 * keys at the same moment take none from each other, and it does not matter where a program ends.
 */

const KEYS = 'quendle.message-keys.v1.';

/** The name must not have the id in hex, which would look like a person's key there. */
const nameOf = (roomId: string, id: string) => `${KEYS}${roomId}.${toBase64url(fromHex(id))}`;

/** A key that cannot be opened hides no others, and does not keep the person out of the room. */
export const readMessageKeys = (store: PersonStore, roomId: string): readonly PastScope[] =>
  readAllRecords(store, `${KEYS}${roomId}.`, readScope).flatMap(({ value }) => value ?? []);

/** Keeps those of the keys that are in use, and what is new about the ones that are kept already. */
export function keepMessageKeys(
  store: PersonStore,
  roomId: string,
  keys: readonly PresentScope[],
  isInUse: (id: string) => boolean,
): void {
  for (const { id, key, leftAt, lost } of keys) {
    const name = nameOf(roomId, id);
    const known = unlessSealed(() => readRecord(store, name, readScope), null);
    // a window that has not heard of the next key knows less than the record
    const isNews = known
      ? leftAt !== undefined && (leftAt !== known.leftAt || lost !== known.lost)
      : isInUse(id) && (leftAt !== undefined || !isFirst(roomId, id));
    if (isNews) writeRecord(store, name, { id, key: toHex(key), leftAt, lost });
  }
}

export function forgetMessageKeys(store: PersonStore, roomId: string): void {
  for (const name of store.keys()) if (name.startsWith(`${KEYS}${roomId}.`)) store.remove(name);
}

/** The ids of the keys that are too old to be handed on. What was said under them leaves this device no more. */
export function oldKeys(store: PersonStore, roomId: string): readonly string[] {
  const kept = readRoomEpochRecord(store, roomId);
  const handedOn = new Set(kept ? [kept, ...kept.past].map((each) => deriveEpoch(each).id) : []);
  const since = Math.min(...(kept?.past ?? []).map(({ leftAt }) => leftAt));
  const isOld = ({ id, leftAt, lost }: PastScope) =>
    !isFirst(roomId, id) && !handedOn.has(id) && !(lost && leftAt >= since);
  return readMessageKeys(store, roomId).flatMap((scope) => (isOld(scope) ? scope.id : []));
}

/** The room's own secret gives its first key. */
const isFirst = (roomId: string, id: string) => id === roomId;

function readScope(value: unknown): PastScope | null {
  if (!isRecord(value) || !isHexKey(value.id) || !isHexKey(value.key)) return null;
  // without a date, the window that kept the key ended before it knew of the next one
  const leftAt = value.leftAt ?? Number.POSITIVE_INFINITY;
  if (typeof leftAt !== 'number') return null;
  return { id: value.id, key: fromHex(value.key), leftAt, lost: value.lost === true || undefined };
}
