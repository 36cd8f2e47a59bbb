import { compareNewestFirst } from '../../../lib/chat/archive-port.ts';
import type { Filter, NostrEvent } from '../../../lib/nostr/event.ts';
import { readPages } from '../../../lib/nostr/read-pages.ts';
import type { PoolView } from '../relays/pool-view.ts';

/** What one relay holds of a stream. */
export type RelayIds = {
  readonly ids: ReadonlySet<string>;
  /** It holds more, and nobody knows what it has from before that second. */
  readonly floor?: number;
};

const MOST_PAGES = 10;

/** Null when the relay does not answer in full. */
export async function pagedRelayIds(
  pool: Pick<PoolView, 'query'>,
  url: string,
  filter: Filter,
): Promise<RelayIds | null> {
  const ids = new Set<string>();
  let floor = 0;
  const pages = readPages({
    ask: (range) => pool.query(url, [{ ...filter, ...range }]),
    isEnough: (count) => count === MOST_PAGES,
    repeatsSeconds: true,
  });
  for await (const { events, complete, hasNew, next } of pages) {
    if (!complete) return null;
    for (const { id } of events) ids.add(id);
    // relays answer with fewer than they hold: only an answer without anything new is the last one
    if (!hasNew || next <= (filter.since ?? 0)) return { ids };
    floor = next;
  }
  return { ids, floor };
}

/** What the relay has lost, newest first. One that holds as many events as there are here lacks nothing. */
export function selectReseedEvents(
  events: readonly NostrEvent[],
  { ids, floor = 0 }: RelayIds,
  most: number,
): readonly NostrEvent[] {
  const candidates = events.filter((event) => event.created_at >= floor);
  if (ids.size >= candidates.length) return [];
  return candidates
    .filter(({ id }) => !ids.has(id))
    .sort(compareNewestFirst)
    .slice(0, most);
}
