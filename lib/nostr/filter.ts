/*
 * Decides whether an event fits at least one of several filters. Within a filter every condition
 * must hold, so `{}` matches each event, while an empty list of filters matches none.
 */
import type { Filter, NostrEvent } from './event.ts';

export const matchesAny = (filters: readonly Filter[], event: NostrEvent): boolean =>
  filters.some((filter) => matches(filter, event));

/** Follows the rules of NIP-01. `limit` does not matter for a single event. */
function matches(filter: Filter, event: NostrEvent): boolean {
  const { ids, authors, kinds, since, until } = filter;
  if (kinds && !kinds.includes(event.kind)) return false;
  if (ids && !ids.includes(event.id)) return false;
  if (authors && !authors.includes(event.pubkey)) return false;
  // Both bounds are inclusive, and a bound of 0 still counts.
  if (since !== undefined && event.created_at < since) return false;
  if (until !== undefined && event.created_at > until) return false;
  return Object.entries(filter).every(
    ([name, wanted]) => !name.startsWith('#') || hasTag(event, name.slice(1), wanted as readonly string[] | undefined),
  );
}

/**
 * Compares only a tag's first value. An empty `wanted` matches nothing.
 */
const hasTag = (event: NostrEvent, name: string, wanted: readonly string[] | undefined): boolean =>
  !wanted || event.tags.some(([tag, value]) => tag === name && value !== undefined && wanted.includes(value));
