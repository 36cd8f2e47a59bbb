import type { Filter, NostrEvent } from '../nostr/event.ts';
import type { QueryResult } from '../nostr/relay-pool.ts';

const PAGE_SIZE = 1000;
const MOST_PAGES = 5;

/**
 * Reads back through what one relay holds, newest first. True when nothing is left; false leaves open what else is there.
 * The events of a page's last second come again with the next page.
 */
export async function readPagedEvents(
  filter: Filter,
  query: (filter: Filter) => Promise<QueryResult>,
  onPage: (events: readonly NostrEvent[]) => void,
): Promise<boolean> {
  let until = filter.until ?? Number.POSITIVE_INFINITY;
  for (let page = 0; page < MOST_PAGES; page++) {
    const asked = { ...filter, limit: PAGE_SIZE, ...(Number.isFinite(until) && { until }) };
    const answer = await query(asked).catch(() => null);
    if (!answer?.complete || answer.events.length > PAGE_SIZE) return false;
    const { events } = answer;
    if (events.some(({ created_at }) => created_at < 0 || created_at > until)) return false;
    onPage(events);
    if (events.length < PAGE_SIZE) return true;
    const oldest = Math.min(...events.map(({ created_at }) => created_at));
    // a full page of one second: the relay would give the same one again
    if (oldest >= until) return false;
    until = oldest;
  }
  return false;
}
