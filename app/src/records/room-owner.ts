import { isHexKey, isRecord } from '../../../lib/check.ts';
import { fromHex } from '../../../lib/crypto/bytes.ts';
import { isKeyOf } from './kept-admissions.ts';
import { readRecord, writeRecord } from './records.ts';
import type { PersonStore } from './stores.ts';

/** The record by which an account keeps a room, on each of its devices. */
export type RoomOwnerRecord = {
  /** The secret key of the room's authority. */
  readonly key: string;
  /**
   * The members, and those who were removed: a person in both lists was removed. Both are empty for rooms on relays, which tell
   * it themselves.
   */
  readonly members: readonly string[];
  readonly removed: readonly string[];
};

/** The beginning of the records' names. The account and the room follow. The store may be that of all people at this device. */
const OWNER = 'quendle.room-owner.v1.';
const MOST_PEOPLE = 256;

const nameOf = (roomId: string, account: string): string => `${OWNER}${account}.${roomId}`;

/** Reads a keeper's record. Damaged lists cost nothing of the key, which may be the last one. */
export function readRoomOwner(value: unknown): RoomOwnerRecord | null {
  if (!isRecord(value) || !isHexKey(value.key)) return null;
  return ownerOf(value.key, readPeople(value.members), readPeople(value.removed));
}

export const readRoomOwnerRecord = (store: PersonStore, roomId: string, account: string): RoomOwnerRecord | null =>
  readRecord(store, nameOf(roomId, account), readRoomOwner);

/** Joins a record with the one that is kept. A kept key never gives way to another one. */
export function saveRoomOwnerRecord(
  store: PersonStore,
  roomId: string,
  account: string,
  incoming: RoomOwnerRecord,
): void {
  const kept = readRoomOwnerRecord(store, roomId, account);
  writeRecord(store, nameOf(roomId, account), kept ? mergeRoomOwnerRecord(kept, incoming) : incoming);
}

export const removeRoomOwnerRecord = (store: PersonStore, roomId: string, account: string): void =>
  store.remove(nameOf(roomId, account));

/** Joins two records, with the key of the first. */
export const mergeRoomOwnerRecord = (stored: RoomOwnerRecord, incoming: RoomOwnerRecord): RoomOwnerRecord =>
  ownerOf(stored.key, [...stored.members, ...incoming.members], [...stored.removed, ...incoming.removed]);

/**
 * Whether the account's other devices should hear of what `incoming` has beyond `stored`. Members come and go, and are no news by
 * themselves.
 */
export function roomOwnerRecordAdds(stored: RoomOwnerRecord | null, incoming: RoomOwnerRecord): boolean {
  if (stored?.key !== incoming.key) return true;
  const { members, removed } = mergeRoomOwnerRecord(stored, incoming);
  return removed.length > stored.removed.length || (stored.members.length === 0 && members.length > 0);
}

/** The key by which the person keeps the room, if it is that of the room's authority. */
export function roomOwnerKey(
  store: PersonStore,
  { roomId, authority }: { readonly roomId: string; readonly authority: string },
  account: string,
): Uint8Array | null {
  const owner = readRoomOwnerRecord(store, roomId, account);
  const key = owner && fromHex(owner.key);
  return key && isKeyOf(key, authority) ? key : null;
}

/** The accounts on this device that have the key of the room's keeper. */
export const accountsWithKey = (store: PersonStore, roomId: string): readonly string[] =>
  store
    .keys()
    .filter((name) => name.startsWith(OWNER) && name.endsWith(`.${roomId}`))
    .map((name) => name.slice(OWNER.length, -1 - roomId.length));

function ownerOf(key: string, members: readonly string[], removed: readonly string[]): RoomOwnerRecord {
  const out = new Set(removed);
  const still = new Set(members.filter((person) => !out.has(person)));
  return { key, members: [...still].slice(0, MOST_PEOPLE), removed: [...out].slice(0, MOST_PEOPLE) };
}

const readPeople = (value: unknown): readonly string[] => (Array.isArray(value) ? value.filter(isHexKey) : []);
