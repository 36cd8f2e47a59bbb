import { isHexKey, isRecord } from '../../../lib/check.ts';
import { fromHex, toHex } from '../../../lib/crypto/bytes.ts';
import { type PastEpoch, recentPastEpochs } from '../../../lib/room/epochs/past-epochs.ts';
import { isEpoch } from '../../../lib/room/room-keys.ts';
import type { KeptEpoch } from '../../../lib/session/session-options.ts';
import { readOrRemove, writeRecord } from './records.ts';
import type { PersonStore } from './stores.ts';

/** Where a room's keys stood when this device was last in it. A room that never changed its key has no record. */

const EPOCH = 'quendle.room-epoch.v2.';

export const readRoomEpochRecord = (store: PersonStore, roomId: string): KeptEpoch | null =>
  readOrRemove(store, EPOCH + roomId, readKeptEpoch);

/** Keeps the epoch of a room. Another window may be further already: an older epoch never takes the place of a newer one. */
export function writeRoomEpochRecord(store: PersonStore, roomId: string, kept: KeptEpoch, now: number): void {
  const stored = readRoomEpochRecord(store, roomId);
  if (kept.epoch < 1 || (stored && stored.epoch > kept.epoch)) return;
  const { epoch, secret, past, removed } = kept;
  // a list of members that is too long to travel is known only to the window that made it
  const isSameKey = stored?.epoch === epoch && toHex(stored.secret) === toHex(secret);
  const members = isSameKey ? [...new Set([...stored.members, ...kept.members])] : kept.members;
  writeRecord(store, EPOCH + roomId, {
    epoch,
    secret: toHex(secret),
    past: recentPastEpochs(past, now).map((each) => ({ ...each, secret: toHex(each.secret) })),
    removed,
    members,
  });
}

function readKeptEpoch(value: unknown): KeptEpoch | null {
  if (!isRecord(value) || !isEpoch(value.epoch) || value.epoch < 1 || !isHexKey(value.secret)) return null;
  const { epoch, secret } = value;
  const past = Array.isArray(value.past) ? value.past.flatMap((each) => readPastEpoch(each) ?? []) : [];
  const removed = readPeople(value.removed);
  return {
    epoch,
    secret: fromHex(secret),
    past: past.filter((each) => each.epoch < epoch),
    removed,
    members: readPeople(value.members).filter((member) => !removed.includes(member)),
  };
}

export function readPastEpoch(value: unknown): PastEpoch | null {
  if (!isRecord(value) || !isEpoch(value.epoch) || !isHexKey(value.secret)) return null;
  const { epoch, secret, leftAt } = value;
  return isTime(leftAt) ? { epoch, secret: fromHex(secret), leftAt } : null;
}

const isTime = (value: unknown): value is number => Number.isSafeInteger(value) && Number(value) >= 0;

const readPeople = (value: unknown): readonly string[] =>
  Array.isArray(value) ? [...new Set(value.filter(isHexKey))].sort() : [];
