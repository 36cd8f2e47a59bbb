import { isHexKey, isRecord } from '../../../lib/check.ts';
import { fromHex } from '../../../lib/crypto/bytes.ts';
import { isKeyOf } from './kept-admissions.ts';
import { readRecord, writeRecord } from './records.ts';
import type { PersonStore } from './stores.ts';

/** With what an account keeps a room, on each of its devices. */
export type RoomOwnerRecord = {
  /** The secret key of the room's authority. */
  readonly key: string;
  /** Whoever stands in both lists was removed. Rooms that live on relays have empty ones: they tell it themselves. */
  readonly members: readonly string[];
  readonly removed: readonly string[];
};

/** Followed by the account and the room. The store may be that of everybody at this device. */
const OWNER = 'quendle.room-owner.v1.';
const MOST_PEOPLE = 256;

const nameOf = (account: string, roomId: string): string => `${OWNER}${account}.${roomId}`;

/** Whatever became of its lists, a key is kept: it may be the last one. */
export function readRoomOwner(value: unknown): RoomOwnerRecord | null {
  if (!isRecord(value) || !isHexKey(value.key)) return null;
  return ownerOf(value.key, readPeople(value.members), readPeople(value.removed));
}

export const readRoomOwnerRecord = (store: PersonStore, account: string, roomId: string): RoomOwnerRecord | null =>
  readRecord(store, nameOf(account, roomId), readRoomOwner);

/** Joins it with what is kept. A kept key never gives way to another one. */
export function saveRoomOwnerRecord(
  store: PersonStore,
  account: string,
  roomId: string,
  incoming: RoomOwnerRecord,
): void {
  const kept = readRoomOwnerRecord(store, account, roomId);
  writeRecord(store, nameOf(account, roomId), kept ? mergeRoomOwnerRecord(kept, incoming) : incoming);
}

export const removeRoomOwnerRecord = (store: PersonStore, account: string, roomId: string): void =>
  store.remove(nameOf(account, roomId));

/** With the key of the first. */
export const mergeRoomOwnerRecord = (stored: RoomOwnerRecord, incoming: RoomOwnerRecord): RoomOwnerRecord =>
  ownerOf(stored.key, [...stored.members, ...incoming.members], [...stored.removed, ...incoming.removed]);

/** Whether others should hear of what `incoming` has beyond `stored`. Members come and go, and are no news by themselves. */
export function roomOwnerRecordAdds(stored: RoomOwnerRecord | null, incoming: RoomOwnerRecord): boolean {
  if (stored?.key !== incoming.key) return true;
  const { members, removed } = mergeRoomOwnerRecord(stored, incoming);
  return removed.length > stored.removed.length || (stored.members.length === 0 && members.length > 0);
}

/** The key by which the person keeps the room, if it is that of the room's authority. */
export function roomOwnerKey(
  store: PersonStore,
  account: string,
  { roomId, authority }: { readonly roomId: string; readonly authority: string },
): Uint8Array | null {
  const owner = readRoomOwnerRecord(store, account, roomId);
  const key = owner && fromHex(owner.key);
  return key && isKeyOf(key, authority) ? key : null;
}

/** Whether somebody else who uses this store keeps the room by their account. */
export const isOwnedByOther = (store: PersonStore, account: string, roomId: string): boolean =>
  store
    .keys()
    .some((name) => name.startsWith(OWNER) && name.endsWith(`.${roomId}`) && name !== nameOf(account, roomId));

function ownerOf(key: string, members: readonly string[], removed: readonly string[]): RoomOwnerRecord {
  const out = new Set(removed);
  const still = new Set(members.filter((person) => !out.has(person)));
  return { key, members: [...still].slice(0, MOST_PEOPLE), removed: [...out].slice(0, MOST_PEOPLE) };
}

const readPeople = (value: unknown): readonly string[] => (Array.isArray(value) ? value.filter(isHexKey) : []);
