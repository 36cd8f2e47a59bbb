import type { Clock } from '../../../lib/flow/clock.ts';
import type { SavedRoom } from '../room-records/saved-room.ts';
import type { Status } from '../shell/status-line.ts';
import { type RoomRow, roomRows } from './room-list-model.ts';
import { createRoomListView } from './room-list-view.tsx';

export type RoomListNeeds = {
  readonly element: HTMLElement;
  readonly clock: Clock;
  /** Newest first. */
  rooms(): readonly SavedRoom[];
  open(room: Pick<RoomRow, 'link' | 'title'>): void;
  /** How it stands with the rooms that follow the person's account, and how to look for them once more. */
  readonly sync: { readonly status: Status | null; retry(): void };
};

/**
 * Gives what draws the list, to be called whenever the saved rooms or the room on screen changed. It takes the link of the
 * room on screen, or null.
 */
export function createRoomList({
  element,
  clock,
  rooms,
  open,
  sync,
}: RoomListNeeds): (shownLink: string | null) => void {
  const draw = createRoomListView(element, { open, retry: () => sync.retry() });
  let rows: readonly RoomRow[] = [];
  return (shownLink) => {
    rows = roomRows(rooms(), { shownLink, now: new Date(clock.nowMs()), before: rows });
    draw(rows, sync.status);
  };
}
