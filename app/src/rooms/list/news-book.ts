import type { SavedRoom } from '../../records/saved-room.ts';
import { type NewsSource, newsOf, type RoomNews } from './room-news.ts';

/** Knows whom to ask for news of a room: its watch, or its session while it is on screen. */
export interface NewsBook {
  /** From now on, as soon as the source has heard what relays hold: until then the one before knows more. */
  ask(roomId: string, source: NewsSource): void;
  /** Null while nobody has looked into the room. */
  of(room: SavedRoom): RoomNews | null;
  /** For somebody else. */
  clear(): void;
}

export function createNewsBook(changed: () => void): NewsBook {
  const newest = new Map<string, NewsSource>();
  const asked = new Map<string, NewsSource>();

  async function ask(roomId: string, source: NewsSource): Promise<void> {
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
      return source ? newsOf(source, room) : null;
    },
    clear() {
      newest.clear();
      asked.clear();
    },
  };
}
