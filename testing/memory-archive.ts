import { type ArchivePort, compareNewestFirst, type KeptEvent } from '../lib/chat/archive-port.ts';
import { tagValue } from '../lib/nostr/event.ts';

/** What a device keeps, without a database. Holds whatever it is given. */
export function createMemoryArchive(): ArchivePort & { readonly kept: ReadonlyMap<string, KeptEvent> } {
  const kept = new Map<string, KeptEvent>();
  return {
    kept,
    keep: (event, { quiet } = {}) => void kept.set(event.id, quiet ? { event, quiet } : { event }),
    async read({ kind, d, limit, since = 0, before, reseedable }) {
      return [...kept.values()]
        .filter(({ quiet }) => !(reseedable && quiet))
        .map(({ event }) => event)
        .filter((event) => event.kind === kind && tagValue(event, 'd') === d && event.created_at >= since)
        .filter((event) => !before || compareNewestFirst(before, event) < 0)
        .sort(compareNewestFirst)
        .slice(0, limit);
    },
  };
}
