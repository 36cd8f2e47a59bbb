import { expect, test } from 'vitest';
import type { Filter, NostrEvent } from '../nostr/event.ts';
import type { QueryResult } from '../nostr/relay-pool.ts';
import { readPagedEvents } from './paged-events.ts';

/** A relay that holds one event for each of these seconds. */
const relayWith = (times: readonly number[]) => {
  const held = times.map((created_at, index) => ({ id: String(index), created_at }) as NostrEvent);
  return async ({ until = Number.POSITIVE_INFINITY, limit }: Filter): Promise<QueryResult> => {
    const found = held.filter(({ created_at }) => created_at <= until).toSorted((a, b) => b.created_at - a.created_at);
    return { events: found.slice(0, limit), complete: true };
  };
};
const seconds = (count: number) => Array.from({ length: count }, (_, index) => index);

test.each<[string, number, boolean, (filter: Filter) => Promise<QueryResult>]>([
  ['a short history', 10, true, relayWith(seconds(10))],
  ['three pages', 2500, true, relayWith(seconds(2500))],
  ['more than five pages', 4996, false, relayWith(seconds(6000))],
  ['more in one second than a page holds', 1000, false, relayWith(Array(1001).fill(7))],
  ['a relay that stopped on the way', 0, false, async () => ({ events: [], complete: false })],
  ['a relay that fails', 0, false, () => Promise.reject(new Error('closed'))],
  ['a relay that ignores the filter', 1000, false, (filter) => relayWith(seconds(3000))({ limit: filter.limit ?? 0 })],
])('%s: %i events, read to the end: %s', async (_, count, isWhole, query) => {
  const found = new Set<string>();
  const end = await readPagedEvents({ kinds: [1460] }, query, (events) => {
    for (const { id } of events) found.add(id);
  });
  expect([end, found.size]).toEqual([isWhole, count]);
});
