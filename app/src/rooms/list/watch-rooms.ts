import type { Clock } from '../../../../lib/flow/clock.ts';
import type { SavedRoom } from '../../records/saved-room.ts';
import type { SavedRoomWatch } from './watch-saved-room.ts';

type OpenWatch = Pick<SavedRoomWatch, 'isReplaced' | 'close'> & {
  readonly watch: Pick<SavedRoomWatch['watch'], 'sweep'>;
};

export type WatchRoomsNeeds = {
  readonly clock: Clock;
  /** Opens a watch. Null for a room that this device cannot read without being let in. */
  open(room: SavedRoom): OpenWatch | null;
};

export interface RoomWatches {
  /** Watches these rooms and no others. */
  watch(rooms: readonly SavedRoom[]): void;
  /** Ends the watch over this room if it goes by a key that was replaced. The next `watch` tries the room anew. */
  endReplaced(roomId: string): void;
  /** Ends the watch over this room, which is gone from the list. */
  end(roomId: string): void;
  /** Ends all watches. */
  close(): void;
}

/** A long list of rooms is opened bit by bit: the page stays quick meanwhile. */
const OPENED_AT_ONCE = 4;
const PAUSE_MS = 50;
const SWEEP_MS = 5000;

export function watchRooms({ clock, open }: WatchRoomsNeeds): RoomWatches {
  const watches = new Map<string, OpenWatch | null>();
  let waiting: readonly SavedRoom[] = [];
  /** Stops the one timer that serves all rooms. */
  let stopTimer = () => {};

  function goOnAfter(milliseconds: number): void {
    stopTimer();
    stopTimer = clock.later(goOn, milliseconds);
  }

  function goOn(): void {
    if (waiting.length === 0) for (const each of watches.values()) each?.watch.sweep();
    for (const room of waiting.slice(0, OPENED_AT_ONCE)) watches.set(room.roomId, tryToOpen(room));
    waiting = waiting.slice(OPENED_AT_ONCE);
    goOnAfter(waiting.length > 0 ? PAUSE_MS : SWEEP_MS);
  }

  function tryToOpen(room: SavedRoom): OpenWatch | null {
    try {
      return open(room);
    } catch (error) {
      console.warn('A room cannot be watched:', error);
      return null;
    }
  }

  function watch(rooms: readonly SavedRoom[]): void {
    const wanted = new Set(rooms.map(({ roomId }) => roomId));
    for (const [roomId, each] of watches) {
      if (wanted.has(roomId)) continue;
      watches.delete(roomId);
      each?.close();
    }
    waiting = rooms.filter(({ roomId }) => !watches.has(roomId));
    if (waiting.length > 0) goOnAfter(PAUSE_MS);
    else if (watches.size === 0) stopTimer();
  }

  function end(roomId: string): void {
    const watched = watches.get(roomId);
    watches.delete(roomId);
    waiting = waiting.filter((room) => room.roomId !== roomId);
    watched?.close();
  }

  return {
    watch,
    endReplaced(roomId) {
      if (watches.get(roomId)?.isReplaced() !== false) end(roomId);
    },
    end,
    close: () => watch([]),
  };
}
