/*
 * Keeps events, spans and daily questions in memory behind the archive port. Writes through the
 * port land in the very maps that the caller sees as `kept` and `whole`, so `lose` also takes an
 * event away from later reads. `askAll` reaches the conversations that registered through
 * `askDaily` and have not been taken out since.
 */
import { type ArchivePort, compareNewestFirst, type DailyQuestion, type KeptEvent } from '../lib/chat/archive-port.ts';
import type { WholeSpan } from '../lib/chat/whole-span.ts';
import { tagValue } from '../lib/nostr/event.ts';

export type MemoryArchive = ReturnType<typeof createMemoryArchive>;

/** What a device keeps, without a database. Holds whatever it is given. */
export function createMemoryArchive() {
  const kept = new Map<string, KeptEvent>();
  const spans = new Map<string, WholeSpan>();
  const conversations = new Set<DailyQuestion>();
  const port: ArchivePort = {
    // Keeping an event again without `quiet` lifts its mark, because the whole entry is replaced.
    keep: (event, { quiet } = {}) => void kept.set(event.id, quiet ? { event, quiet } : { event }),
    written: async () => true,
    async read({ kind, d, limit, since = 0, before, reseedable }) {
      // The event `before` is itself left out, so a page can start from the last event of the page
      // before it.
      return [...kept.values()]
        .filter(({ quiet }) => !(reseedable && quiet))
        .map(({ event }) => event)
        .filter((event) => event.kind === kind && tagValue(event, 'd') === d && event.created_at >= since)
        .filter((event) => !before || compareNewestFirst(before, event) < 0)
        .sort(compareNewestFirst)
        .slice(0, limit);
    },
    spans: {
      get: (name) => spans.get(name) ?? null,
      // Null forgets the span.
      set: (name, span) => void (span ? spans.set(name, span) : spans.delete(name)),
      askDaily(conversation) {
        conversations.add(conversation);
        return () => conversations.delete(conversation);
      },
    },
  };
  return {
    ...port,
    kept: kept as ReadonlyMap<string, KeptEvent>,
    whole: spans,
    lose: (id: string) => void kept.delete(id),
    /** A day has passed: each conversation asks its relays for everything. */
    askAll: () => Promise.all([...conversations].map((conversation) => conversation.ask())),
  };
}
