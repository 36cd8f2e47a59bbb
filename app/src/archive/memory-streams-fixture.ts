/*
 * Keeps events in nested maps, by stream and then by event id, and answers reads with
 * `selectNewest`.
 */
import type { ArchiveStream, KeptEvent } from '../../../lib/chat/archive-port.ts';
import { selectNewest } from './kept-events.ts';
import type { StoredStreams } from './stored-streams.ts';

/** For tests: the streams of a device without a disk. All its windows may share them. */
export function createMemoryStreams() {
  const kept = new Map<string, Map<string, KeptEvent>>();
  // Creates the map of a stream on first use, even for a read.
  const of = ({ kind, d }: ArchiveStream) => {
    const name = `${kind}:${d}`;
    const events = kept.get(name) ?? new Map<string, KeptEvent>();
    kept.set(name, events);
    return events;
  };
  return {
    async add(stream, events) {
      for (const each of events) of(stream).set(each.event.id, each);
    },
    read: async (stream, wanted) => ({ events: selectNewest([...of(stream).values()], wanted), gap: null }),
    // True means that no older records are left, so a caller that repeats until then stops at
    // once.
    takeIn: async () => true,
    async *all(stream) {
      yield [...of(stream).values()];
    },
    forget: async (stream) => of(stream).clear(),
  } satisfies StoredStreams;
}
