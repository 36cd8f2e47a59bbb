import { isHexKey } from '../../../lib/check.ts';
import { readRecord, unlessSealed, writeRecord } from './records.ts';
import type { PersonStore } from './stores.ts';

const MOST = 200;

const readKeys = (value: unknown): readonly string[] | null =>
  Array.isArray(value) && value.every(isHexKey) ? value : null;

/** A list of keys for each room, the last one last. */
function keysByRoom(prefix: string) {
  const read = (store: PersonStore, roomId: string): readonly string[] =>
    readRecord(store, prefix + roomId, readKeys) ?? [];
  const of = (store: PersonStore, roomId: string) => unlessSealed(() => read(store, roomId), []);
  const note = (store: PersonStore, roomId: string, key: string): void => {
    const others = read(store, roomId).filter((each) => each !== key);
    writeRecord(store, prefix + roomId, [...others, key].slice(-MOST));
  };
  return { of, note };
}

/** The people whom this person has invited to a room by name. */
export const { of: invitedPeople, note: noteInvited } = keysByRoom('quendle.invited.v1.');

/** The private chats that were offered in a room to the guest who the person was there. One that they have forgotten stays away. */
export const { of: chatsAsGuest, note: noteChatAsGuest } = keysByRoom('quendle.chats-as-guest.v1.');
