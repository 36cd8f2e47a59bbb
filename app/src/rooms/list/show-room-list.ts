import type { SecondHand } from '../../../../lib/flow/second-hand.ts';
import type { SavedRoom } from '../../records/saved-room.ts';
import type { Status } from '../../shell/status-line.ts';
import { type RoomRow, roomRows } from './room-list-model.ts';
import { createRoomListView } from './room-list-view.tsx';
import type { RoomSummary } from './room-summary.ts';

export type RoomListScreenNeeds = {
  readonly element: HTMLElement;
  readonly seconds: SecondHand;
  /** Null before the first picture. */
  timeOfDay(seconds: number): string | null;
  /** Null while nothing is known of the room but its record. */
  summary(room: SavedRoom): RoomSummary | null;
  open(room: Pick<RoomRow, 'link' | 'title'>): void;
  /** How it stands with the rooms that follow the person's account, and how to look for them once more. */
  readonly sync: { readonly status: Status | null; readonly lost: number; retry(): void };
};

/** Draws the rooms, newest first, with the link of the one on screen or null. */
export type DrawRoomList = (rooms: readonly SavedRoom[], shownLink: string | null) => void;

export function createRoomListScreen(needs: RoomListScreenNeeds): DrawRoomList {
  const { element, seconds, timeOfDay, summary, open, sync } = needs;
  const draw = createRoomListView(element, { seconds, open, retry: () => sync.retry() });
  let rows: readonly RoomRow[] = [];
  return (rooms, shownLink) => {
    rows = roomRows(rooms, { shownLink, now: new Date(seconds.now * 1000), timeOfDay, before: rows, summary });
    draw(rows, sync.status, sync.lost);
  };
}
