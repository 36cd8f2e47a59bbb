import { isSameDay } from '../room/log/message-time.ts';
import type { SavedRoom } from '../room-records/saved-room.ts';
import { roomTitle } from '../room-records/saved-rooms.ts';

export type RoomRow = {
  readonly roomId: string;
  readonly link: string;
  readonly title: string;
  /** When the person was last there, unless that was today, or that the room has ended. */
  readonly note: string | null;
  readonly ended: boolean;
  /** It is the one on screen. */
  readonly shown: boolean;
};

export type ListMoment = {
  /** The link of the room on screen, or null. */
  readonly shownLink: string | null;
  readonly now: Date;
  /** The rows as they stand on screen. */
  readonly before: readonly RoomRow[];
};

/** Takes the rooms newest first. */
export function roomRows(rooms: readonly SavedRoom[], { shownLink, now, before }: ListMoment): readonly RoomRow[] {
  const rows = rooms.map((room) => {
    const ended = room.endedAt !== undefined;
    return {
      roomId: room.roomId,
      link: room.link,
      title: roomTitle(room),
      note: ended ? 'Ended' : lastOpened(new Date(room.openedAt * 1000), now),
      ended,
      shown: room.link === shownLink,
    };
  });
  // opening a room makes it the newest: it would run away from under the pointer
  return shownLink === null ? rows : inPlaceOf(before, rows);
}

/** Rows that were there keep their place below the new ones. */
function inPlaceOf(before: readonly RoomRow[], rows: readonly RoomRow[]): readonly RoomRow[] {
  const places = new Map(before.map(({ roomId }, place) => [roomId, place]));
  const placeOf = ({ roomId }: RoomRow) => places.get(roomId) ?? -1;
  return rows.toSorted((a, b) => placeOf(a) - placeOf(b));
}

const DAYS_OF_A_WEEK = 7;

/** By the calendar, and without the engine's formats: loading them would take longer than all the rest of the list. */
function lastOpened(then: Date, now: Date): string | null {
  const daysAgo = (days: number) => new Date(now.getFullYear(), now.getMonth(), now.getDate() - days);
  if (then >= daysAgo(0)) return null;
  if (isSameDay(then, daysAgo(1))) return 'Yesterday';
  const [weekday = '', month = ''] = then.toDateString().split(' ');
  if (then >= daysAgo(DAYS_OF_A_WEEK - 1)) return weekday;
  return then.getFullYear() === now.getFullYear() ? `${then.getDate()} ${month}` : `${month} ${then.getFullYear()}`;
}
