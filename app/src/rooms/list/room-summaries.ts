import type { SessionPerson } from '../../../../lib/session/session-options.ts';
import { unreadLate } from '../../records/late-messages.ts';
import type { SavedRoom } from '../../records/saved-room.ts';
import { type SummarySource, type SummaryWithNews, summaryOf } from './room-summary.ts';

/** Knows whom to ask about a room: its watch, or its session while it is on screen. */
export interface RoomSummaries {
  /**
   * Asks another source about the room from now on, once that has heard what relays hold: until then the one before knows more.
   */
  ask(roomId: string, source: SummarySource): void;
  /** The summary of a room. Null while this device has not looked into it. */
  of(room: SavedRoom): SummaryWithNews | null;
  /** The source that tells of the room. Null while this device has not looked into it. */
  look(roomId: string): SummarySource['watch'] | null;
  /** Forgets all sources and summaries. */
  clear(): void;
}

/** A summary, and all that it was made from. */
type MadeSummary = { readonly summary: SummaryWithNews; readonly facts: readonly unknown[] };

export function createRoomSummaries(changed: () => void, names?: SessionPerson['known']): RoomSummaries {
  const newest = new Map<string, SummarySource>();
  const asked = new Map<string, SummarySource>();
  const made = new WeakMap<SummarySource, MadeSummary>();

  async function ask(roomId: string, source: SummarySource): Promise<void> {
    newest.set(roomId, source);
    if (asked.has(roomId)) await source.watch.chat?.firstAnswer;
    if (newest.get(roomId) !== source) return;
    asked.set(roomId, source);
    changed();
  }

  /** Makes a summary only when a fact has changed: all rooms are drawn again when something changes in one of them. */
  function summaryFrom(source: SummarySource, room: SavedRoom): SummaryWithNews {
    const facts = [...factsOf(source, room), names?.()];
    const known = made.get(source);
    if (known && facts.every((fact, index) => fact === known.facts[index])) return known.summary;
    const summary = summaryOf(source, room, names);
    made.set(source, { summary, facts });
    return summary;
  }

  return {
    ask: (roomId, source) => void ask(roomId, source),
    of(room) {
      const source = asked.get(room.roomId);
      return source ? summaryFrom(source, room) : null;
    },
    look: (roomId) => asked.get(roomId)?.watch ?? null,
    clear() {
      newest.clear();
      asked.clear();
    },
  };
}

/** The facts from which a summary is made. Lists are the same arrays until something in them changes. */
const factsOf = ({ watch }: SummarySource, { readAt, readIds, late }: SavedRoom): readonly unknown[] => [
  watch.name,
  watch.logo,
  watch.chat?.messages(),
  watch.present(),
  watch.seenPeople?.(),
  watch.connected,
  readAt,
  readIds.join(),
  unreadLate({ late })
    .map(({ id }) => id)
    .join(),
];
