import type { RoomNews } from '../../notifications/notices.ts';
import type { OpenRoom } from '../../open/open-room.ts';
import { isRoomOver, type SavedRoom } from '../../records/saved-room.ts';
import { roomTitle } from '../../records/saved-rooms.ts';
import type { SummaryWithNews } from './room-summary.ts';

/** What the list of rooms knows of them, beside what is said there. Times are whole seconds. */
export type ListState = {
  /** The rooms, as their records were read last. Those of projects stand here before the person has opened them. */
  readonly rooms: readonly SavedRoom[];
  /** The ids of the rooms that the person has put above the others. */
  readonly pins: ReadonlySet<string>;
  /** The rooms that the person is in. */
  readonly entered: readonly OpenRoom[];
  /** The link of the room on screen, or null. It may still be on its way there. */
  readonly shownLink: string | null;
  /** The room whose newest message the person has before their eyes, or null. */
  readonly seenRoom: string | null;
};

const isEntered = ({ entered }: ListState, roomId: string): boolean =>
  entered.some(({ session }) => session.roomId === roomId);

/** Whether the room is on screen, on its way there, or docked. */
export const isOpen = (state: ListState, roomId: string): boolean =>
  isEntered(state, roomId) || state.rooms.some((room) => room.roomId === roomId && room.link === state.shownLink);

/**
 * The rooms whose news reaches the person only when this device looks into them. Of those that the person has left that is their
 * end: what they wrote there may have to go with the room. `isLeaving` knows of rooms that the person has left although that is
 * not written yet.
 */
export const roomsToWatch = (
  state: ListState,
  now: number,
  isLeaving: (roomId: string) => boolean,
): readonly SavedRoom[] =>
  state.rooms.filter(
    (room) =>
      room.link !== state.shownLink &&
      !room.invited &&
      !isLeaving(room.roomId) &&
      !isEntered(state, room.roomId) &&
      !isRoomOver(room, now),
  );

const NOTHING_UNREAD: SummaryWithNews['news']['unread'] = [];

/** What the person sees coming is not new to them, although it takes a moment until it is noted as read. */
export const withoutSeen = (
  { seenRoom }: ListState,
  roomId: string,
  summary: SummaryWithNews | null,
): SummaryWithNews | null =>
  summary?.unread && roomId === seenRoom
    ? { ...summary, unread: 0, news: { ...summary.news, unread: NOTHING_UNREAD } }
    : summary;

/** Null for a room that is over, that the person has left, or of which nothing is known yet. */
export const newsOf = (room: SavedRoom, summary: SummaryWithNews | null, now: number): RoomNews | null =>
  summary && !room.left && !isRoomOver(room, now)
    ? { roomId: room.roomId, title: summary.name ?? roomTitle(room), ...summary.news }
    : null;
