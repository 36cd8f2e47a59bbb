import type { SavedRoom } from '../../records/saved-room.ts';
import { type RoomSummary, type SummarySource, summaryOf } from './room-summary.ts';

/** Knows whom to ask for news of a room: its watch, or its session while it is on screen. */
export interface RoomSummaries {
  /** From now on, as soon as the source has heard what relays hold: until then the one before knows more. */
  ask(roomId: string, source: SummarySource): void;
  /** Null while nobody has looked into the room. */
  of(room: SavedRoom): RoomSummary | null;
  /** For somebody else. */
  clear(): void;
}

export function createRoomSummaries(changed: () => void): RoomSummaries {
  const newest = new Map<string, SummarySource>();
  const asked = new Map<string, SummarySource>();

  async function ask(roomId: string, source: SummarySource): Promise<void> {
    newest.set(roomId, source);
    if (asked.has(roomId)) await source.watch.chat?.firstAnswer;
    if (newest.get(roomId) !== source) return;
    asked.set(roomId, source);
    changed();
  }

  return {
    ask: (roomId, source) => void ask(roomId, source),
    of(room) {
      const source = asked.get(room.roomId);
      return source ? summaryOf(source, room) : null;
    },
    clear() {
      newest.clear();
      asked.clear();
    },
  };
}
