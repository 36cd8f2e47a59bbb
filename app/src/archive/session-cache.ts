/*
 * Holds recent events in memory, limited by events per stream, number of streams and total bytes.
 * Adding and reading move a stream to the end of a Map, whose insertion order thus records use.
 * `total` has to follow each entry that comes or goes, because eviction relies on it.
 */
import { compareNewestFirst, type KeptEvent } from '../../../lib/chat/archive-port.ts';
import { utf8 } from '../../../lib/crypto/bytes.ts';

/** The newest events that this page has kept, in memory: they can be read also when the disk fails. */
export type SessionCache = {
  add(stream: string, kept: KeptEvent): void;
  /** In no order. */
  of(stream: string): readonly KeptEvent[];
  forget(stream: string): void;
};

type CachedEvents = Map<string, { readonly kept: KeptEvent; readonly bytes: number }>;

const MOST_BYTES = 8_388_608;
const MOST_STREAMS = 64;
const MOST_OF_A_STREAM = 500;

export function createSessionCache(): SessionCache {
  /** The one that was used last stands last. */
  const streams = new Map<string, CachedEvents>();
  let total = 0;

  function use(stream: string): CachedEvents {
    const events: CachedEvents = streams.get(stream) ?? new Map();
    streams.delete(stream);
    streams.set(stream, events);
    return events;
  }

  function remove(events: CachedEvents, id: string): void {
    total -= events.get(id)?.bytes ?? 0;
    events.delete(id);
  }

  function forget(stream: string): void {
    for (const { bytes } of streams.get(stream)?.values() ?? []) total -= bytes;
    streams.delete(stream);
  }

  function shrink(events: CachedEvents): void {
    // The stream being written was just moved to the end, so with two or more streams the first is
    // a different one.
    const [leastUsed] = streams.keys();
    if (streams.size > 1 && leastUsed !== undefined) forget(leastUsed);
    else remove(events, oldestOf(events));
  }

  return {
    add(stream, kept) {
      const bytes = utf8(JSON.stringify(kept)).length;
      // Stands before `use`, so an event that can never fit neither creates a stream nor pushes
      // others out.
      if (bytes > MOST_BYTES) return;
      const events = use(stream);
      const { id } = kept.event;
      // A copy kept as quiet is not replaced by a later one, though its stream still counts as
      // used.
      if (events.get(id)?.kept.quiet) return;
      // Takes off the size of an earlier copy before the new one is added; otherwise `total` would
      // count both.
      remove(events, id);
      events.set(id, { kept, bytes });
      total += bytes;
      if (events.size > MOST_OF_A_STREAM) remove(events, oldestOf(events));
      while (streams.size > MOST_STREAMS || total > MOST_BYTES) shrink(events);
    },
    of: (stream) => (streams.has(stream) ? [...use(stream).values()].map(({ kept }) => kept) : []),
    forget,
  };
}

/**
 * `reduce` without a start value throws on an empty map, so there must be at least one event.
 */
const oldestOf = (events: CachedEvents): string =>
  [...events.values()].map(({ kept }) => kept.event).reduce((a, b) => (compareNewestFirst(a, b) < 0 ? b : a)).id;
