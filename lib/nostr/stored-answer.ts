import type { Seconds } from '../flow/clock.ts';
import type { Filter, NostrEvent } from './event.ts';
import { matchesAny } from './filter.ts';

/** A relay that returns fewer events than this has returned all it has. */
const SMALLEST_PAGE = 100;

export type Gap = { readonly since: Seconds; readonly until: Seconds };

/** The stored events that one relay returns, newest first. */
export class StoredAnswer {
  /** The relay has said that it returns no more at once. */
  isOver = false;

  readonly #parts: { readonly filter: Filter; readonly since: Seconds; count: number; oldest: number }[];

  /** `before` is what an earlier answer of the relay said, after which it may be asked for new events alone. */
  constructor(filters: readonly Filter[], before?: readonly Seconds[]) {
    this.#parts = filters.map((filter, index) => {
      const since = before?.[index] ?? filter.since ?? 0;
      return { filter, since, count: 0, oldest: Number.POSITIVE_INFINITY };
    });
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
    return this.#parts.map(({ filter: { limit = SMALLEST_PAGE }, since, count, oldest }) =>
      limit > 0 && count >= Math.min(limit, SMALLEST_PAGE) ? oldest : since,
    );
  }

  /** Between these two seconds the relay may have more events than it has returned. Null when it has returned all. */
  get gap(): Gap | null {
    const { wholeSince } = this;
    const parts = this.#parts.flatMap(({ since }, index) => {
      const until = wholeSince[index] ?? since;
      return until > since ? [{ since, until }] : [];
    });
    if (parts.length === 0) return null;
    return {
      since: Math.min(...parts.map(({ since }) => since)),
      until: Math.max(...parts.map(({ until }) => until)),
    };
  }
}
