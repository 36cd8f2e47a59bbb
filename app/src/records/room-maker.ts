import { guestBefore } from './participant-key.ts';
import { accountsWithKey } from './room-owner.ts';
import { loadSavedRoom, type SavedRoom } from './saved-room.ts';
import type { PersonStore } from './stores.ts';

/**
 * Several people may use this computer one after the other, and share its rooms. The keys of a room that was made here are for its maker
 * alone.
 */

/** Whether the person may keep the room by the keys that lie on this device. `person` is as whom they are there. */
export function isMadeBy(store: PersonStore, roomId: string, person: string): boolean {
  const { madeBy } = loadSavedRoom(store, roomId) ?? {};
  if (madeBy) return madeBy.some((maker) => isSamePerson(store, roomId, maker, person));
  const accounts = accountsWithKey(store, roomId);
  // earlier versions gave the key to the first account that entered a guest's room, and the guest has no other one
  const isGuest = guestBefore(store, roomId, '') === person;
  return isGuest || accounts.length === 0 || accounts.some((account) => isSamePerson(store, roomId, account, person));
}

/** The makers of the room, once this person has entered it. A guest who signs in stays its maker, whatever guests come later. */
export function makersWith(store: PersonStore, { roomId, madeBy }: SavedRoom, person: string): SavedRoom['madeBy'] {
  if (!madeBy || madeBy.includes(person)) return madeBy;
  return madeBy.some((maker) => isSamePerson(store, roomId, maker, person)) ? [...madeBy, person] : madeBy;
}

/** Whether one is the account of the other, who is a guest. */
const isSamePerson = (store: PersonStore, roomId: string, one: string, other: string): boolean =>
  one === other || guestBefore(store, roomId, one) === other || guestBefore(store, roomId, other) === one;
