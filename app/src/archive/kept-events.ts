/*
 * Merges copies of kept events by id, and picks the newest that fit a selection.
 */
import { type ArchiveSelection, compareNewestFirst, type KeptEvent } from '../../../lib/chat/archive-port.ts';

/** Each event once. One that was ever kept as quiet stays quiet. */
export function eachOnce(events: Iterable<KeptEvent>): readonly KeptEvent[] {
  const byId = new Map<string, KeptEvent>();
  // Later copies replace earlier ones, until a quiet one closes the id.
  for (const kept of events) if (!byId.get(kept.event.id)?.quiet) byId.set(kept.event.id, kept);
  return [...byId.values()];
}

export function selectNewest(events: readonly KeptEvent[], wanted: ArchiveSelection): readonly KeptEvent[] {
  // The event at `before` is itself left out; filtering copies, so sorting leaves `events`
  // untouched.
  const { limit, since = Number.NEGATIVE_INFINITY, before, reseedable } = wanted;
  return events
    .filter(({ event, quiet }) => event.created_at >= since && !(reseedable && quiet))
    .filter(({ event }) => !before || compareNewestFirst(before, event) < 0)
    .sort((a, b) => compareNewestFirst(a.event, b.event))
    .slice(0, limit);
}
