import type { StillImage } from '../../../../lib/room/wire/roster-profile.ts';
import { isSameDay } from '../../conversation/log/message-time.ts';
import { isRoomOver, type SavedRoom } from '../../records/saved-room.ts';
import { roomTitle } from '../../records/saved-rooms.ts';
import { endingOf, type RoomEnding } from '../../room/endings/countdown.ts';
import type { RoomSummary } from './room-summary.ts';

export type RoomRow = {
  readonly roomId: string;
  readonly link: string;
  readonly title: string;
  readonly logo: StillImage | null;
  /** When the latest message came, or the person was there last; or that the room has ended. */
  readonly note: string | null;
  readonly unread: number;
  /** Who is there now, in words. */
  readonly here: string | null;
  readonly latest: RoomSummary['latest'];
  readonly ended: boolean;
  /** The end that it will have, or null. */
  readonly ending: RoomEnding | null;
  /** It is the one on screen. */
  readonly shown: boolean;
};

export type ListMoment = {
  /** The link of the room on screen, or null. */
  readonly shownLink: string | null;
  readonly now: Date;
  /** Null before the first picture. */
  timeOfDay(seconds: number): string | null;
  /** Null while nothing is known of the room but its record. */
  summary(room: SavedRoom): RoomSummary | null;
  /** The rows as they stand on screen. */
  readonly before: readonly RoomRow[];
};

/** Takes the rooms newest first. */
export function roomRows(rooms: readonly SavedRoom[], moment: ListMoment): readonly RoomRow[] {
  const { shownLink, before } = moment;
  const rows = rooms.map((room) => rowOf(room, moment));
  // opening a room makes it the newest: it would run away from under the pointer
  return shownLink === null ? rows : inPlaceOf(before, rows);
}

function rowOf(room: SavedRoom, { shownLink, now, timeOfDay, summary }: ListMoment): RoomRow {
  const { name, logo, ...current } = summary(room) ?? NOTHING_NEW;
  const ended = isRoomOver(room, now.getTime() / 1000);
  const { unread, here, latest } = ended ? NOTHING_NEW : current;
  const lastAt = Math.max(room.openedAt, latest?.sentAt ?? 0);
  return {
    roomId: room.roomId,
    link: room.link,
    title: name ?? roomTitle(room),
    logo,
    note: ended ? 'Ended' : (dayOf(new Date(lastAt * 1000), now) ?? timeOfDay(lastAt)),
    ...{ unread, here, latest },
    ended,
    ending: ended ? null : endingOf(room),
    shown: room.link === shownLink,
  };
}

const NOTHING_NEW: RoomSummary = { name: null, logo: null, unread: 0, here: null, latest: null };

/** Rows that were there keep their place below the new ones. */
function inPlaceOf(before: readonly RoomRow[], rows: readonly RoomRow[]): readonly RoomRow[] {
  const indexes = new Map(before.map(({ roomId }, index) => [roomId, index]));
  const indexIn = ({ roomId }: RoomRow) => indexes.get(roomId) ?? -1;
  return rows.toSorted((a, b) => indexIn(a) - indexIn(b));
}

const DAYS_OF_A_WEEK = 7;

/** Null for today. By the calendar, and without the engine's formats: loading them would take longer than all the rest of the list. */
function dayOf(then: Date, now: Date): string | null {
  const daysAgo = (days: number) => new Date(now.getFullYear(), now.getMonth(), now.getDate() - days);
  if (then >= daysAgo(0)) return null;
  if (isSameDay(then, daysAgo(1))) return 'Yesterday';
  const [weekday = '', month = ''] = then.toDateString().split(' ');
  if (then >= daysAgo(DAYS_OF_A_WEEK - 1)) return weekday;
  return then.getFullYear() === now.getFullYear() ? `${then.getDate()} ${month}` : `${month} ${then.getFullYear()}`;
}
