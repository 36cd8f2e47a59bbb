import type { Seconds } from '../../../lib/flow/clock.ts';
import { NOTHING_READ } from './channel-reads.ts';
import { isPairedDevice, pairedCredential, passHolder } from './device-records.ts';
import type { ReadUpTo } from './late-messages.ts';
import { guestBefore } from './participant-key.ts';
import { unlessSealed } from './records.ts';
import type { SavedRoom } from './saved-room.ts';
import type { PersonStore } from './stores.ts';

/**
 * Several people may use this computer one after the other, and share its rooms. The record of a room tells as whom this device was there
 * last, and how far that person has read.
 */

/** Whether the person who acts here was in the room last: with that account or, when it is null, as a guest. */
export function wasLastInRoom(
  store: PersonStore,
  account: string | null,
  { roomId, joinedAs }: Pick<SavedRoom, 'roomId' | 'joinedAs'>,
  now: Seconds,
): boolean {
  if (joinedAs === undefined || joinedAs === account) return true;
  if (guestBefore(store, roomId, account ?? '') === joinedAs) return true;
  return unlessSealed(() => {
    const isPaired = account === null ? isPairedDevice(store, roomId) : pairedCredential(store, roomId, now) !== null;
    return isPaired && passHolder(store, roomId) === joinedAs;
  }, false);
}

/**
 * The room for the person who acts here. Where another person was there last, it is as one that they have not entered yet. `elsewhere` is
 * how far they have read on their other devices.
 */
export function roomOfPerson(
  store: PersonStore,
  account: string | null,
  room: SavedRoom,
  { now, elsewhere }: { readonly now: Seconds; readonly elsewhere?: ReadUpTo | undefined },
): SavedRoom {
  if (wasLastInRoom(store, account, room, now)) return room;
  const person = account ?? guestBefore(store, room.roomId, '');
  const read = room.readBy?.[person ?? ''] ?? elsewhere ?? room;
  return { ...room, ...NOT_ENTERED, readAt: read.readAt, readIds: read.readIds, late: read.late };
}

/** What is gone from the record of a room in which the person is no more. */
export const NOT_ENTERED = {
  joinedAt: undefined,
  joinedAs: undefined,
  connectedAt: undefined,
  readingPlace: undefined,
};

/** How far the person has read who enters the room now, and what is kept for the one who was there before. */
export function readingOfNext(store: PersonStore, room: SavedRoom, next: string): Partial<SavedRoom> {
  const { roomId, joinedAs: last, readAt, readIds, late } = room;
  if (last === undefined || last === next) return {};
  const { [next]: own = room.readApart ? NOTHING_READ : room, ...others } = room.readBy ?? {};
  const readBy = { ...others, [last]: { readAt, readIds, late } };
  // a guest and their account are one person, as far as is known. Their place is kept all the same: it may have been another guest's
  if (guestBefore(store, roomId, next) === last || guestBefore(store, roomId, last) === next) return { readBy };
  return {
    readAt: own.readAt,
    readIds: own.readIds,
    late: own.late,
    readHereFrom: undefined,
    readHereAt: undefined,
    readBy,
  };
}
