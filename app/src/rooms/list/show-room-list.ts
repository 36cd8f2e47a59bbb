import type { SecondHand } from '../../../../lib/flow/second-hand.ts';
import type { SavedRoom } from '../../records/saved-room.ts';
import type { Status } from '../../shell/status-line.ts';
import type { SelfDestructed } from '../../tidy-up/recent-self-destructs.ts';
import type { ProjectInList } from './project-filter.ts';
import { type RoomRow, roomRows } from './room-list-model.ts';
import { createRoomListView, type RoomListActions, type RoomListView } from './room-list-view.tsx';
import type { RoomSummary } from './room-summary.ts';
import type { ListedRoom } from './rooms-asked-for.ts';

export type RoomListScreenNeeds = {
  readonly element: HTMLElement;
  readonly seconds: SecondHand;
  /** Gives the time in words. Null until the list was drawn once. */
  timeOfDay(seconds: number): string | null;
  /** Sums up what is said in the room. Null while only its record is known. */
  summary(room: SavedRoom): RoomSummary | null;
  isMuted(roomId: string): boolean;
  /** Whether the person may be about to press a row. Rows keep their places then. */
  isInUse(): boolean;
  readonly actions: Omit<RoomListActions, 'retry'>;
  /** The rooms that the person has put above the others. */
  pins(): ReadonlySet<string>;
  /** The projects of which some rooms stand in the list. */
  projects(): readonly ProjectInList[];
  /** Says that rooms have destroyed themselves, not which. */
  selfDestructed(): readonly SelfDestructed[];
  /** The state of the rooms that follow the person's account, and how to look for them once more. */
  readonly sync: { readonly status: Status | null; readonly lost: number; retry(): void };
};

export type RoomListScreen = Pick<RoomListView, 'find' | 'forgetSearch'> & {
  /** Draws the list. `shownLink` is the link of the room on screen, or null. */
  draw(rooms: readonly ListedRoom[], shownLink: string | null): void;
};

export function createRoomListScreen(needs: RoomListScreenNeeds): RoomListScreen {
  const { element, seconds, timeOfDay, summary, pins, isMuted, actions, sync } = needs;
  const view = createRoomListView(element, seconds, { ...actions, retry: () => sync.retry() });
  let rows: readonly RoomRow[] = [];
  return {
    draw(rooms, shownLink) {
      const now = new Date(seconds.now * 1000);
      const before = needs.isInUse() ? rows : [];
      rows = roomRows(rooms, { shownLink, now, timeOfDay, before, summary, isMuted, pins: pins() });
      view.draw(rows, {
        sync: sync.status,
        lost: sync.lost,
        selfDestructed: needs.selfDestructed(),
        projects: needs.projects(),
      });
    },
    find: view.find,
    forgetSearch: view.forgetSearch,
  };
}
