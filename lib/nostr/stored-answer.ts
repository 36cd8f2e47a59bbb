import type { Filter, NostrEvent } from './event.ts';
import { matchesAny } from './filter.ts';

/** A relay that returns fewer events than this has returned all it has. */
const SMALLEST_PAGE = 100;

/** The stored events that one relay returns, newest first. */
export class StoredAnswer {
  /** The relay has said that it returns no more at once. */
  isOver = false;

  readonly #parts: { readonly filter: Filter; count: number; oldest: number }[];

  constructor(filters: readonly Filter[]) {
    this.#parts = filters.map((filter) => ({ filter, count: 0, oldest: Number.POSITIVE_INFINITY }));
  }

  add(event: NostrEvent): void {
    if (this.isOver) return;
    for (const part of this.#parts) {
      if (!matchesAny([part.filter], event)) continue;
      part.count += 1;
      part.oldest = Math.min(part.oldest, event.created_at);
    }
  }

  /** For each filter, the second since which the relay has returned all events. It may have more from before. */
  get wholeSince(): readonly number[] {
    return this.#parts.map(({ filter: { limit = SMALLEST_PAGE, since = 0 }, count, oldest }) =>
      limit > 0 && count >= Math.min(limit, SMALLEST_PAGE) ? oldest : since,
    );
  }
}
