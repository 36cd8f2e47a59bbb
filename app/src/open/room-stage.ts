import type { RoomContext } from './room-context.ts';

/** The room on screen. */
export interface RoomStage {
  readonly shown: RoomContext | null;
  /** Puts a room on screen at once, or none. The one before closes in its own time. */
  show(room: RoomContext | null): void;
  onChange(listener: () => void): () => void;
  /** Resolves when every room that was taken off the stage has closed. */
  settled(): Promise<void>;
}

export function createRoomStage(): RoomStage {
  const listeners = new Set<() => void>();
  const closing = new Set<Promise<void>>();
  let shown: RoomContext | null = null;

  return {
    get shown() {
      return shown;
    },
    show(room) {
      const before = shown;
      shown = room;
      if (before && before !== room) {
        const done = before.close().finally(() => closing.delete(done));
        closing.add(done);
      }
      for (const listener of listeners) listener();
    },
    onChange(listener) {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
    settled: async () => void (await Promise.all(closing)),
  };
}
