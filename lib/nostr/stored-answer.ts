import type { Filter, NostrEvent } from './event.ts';
import { matchesAny } from './filter.ts';

/** No relay stops earlier, unless it has given all. */
const SMALLEST_PAGE = 100;

/** What one relay gives of what it has stored, the newest first. */
export class StoredAnswer {
  /** It has said that this was all that it gives at once. */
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

  /** For each filter, the second since which the relay has given all. Before that it may have more. */
  get wholeSince(): readonly number[] {
    return this.#parts.map(({ filter: { limit = SMALLEST_PAGE, since = 0 }, count, oldest }) =>
      limit > 0 && count >= Math.min(limit, SMALLEST_PAGE) ? oldest : since,
    );
  }
}
