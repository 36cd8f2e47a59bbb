import type { QueryResult } from './relay-pool.ts';

export type RelayPage = QueryResult & {
  /** Some of its events stood on no page before. */
  readonly hasNew: boolean;
  /** How many came, also of those that failed their check. */
  readonly count: number;
  /** Up to which second the next page goes. */
  readonly next: number;
};

export type PagesNeeds = {
  /** Puts the question for what the relay holds up to that second, or for its newest events. */
  ask(range: { readonly until?: number }): Promise<QueryResult>;
  /** Told before each question how many pages there were. */
  isEnough(pages: number): boolean;
  /** Whole seconds. What is later is not wanted. */
  readonly until?: number | undefined;
  /** Goes on behind a second only when it gives nothing new. Otherwise it does so as soon as that second fills a page. */
  readonly repeatsSeconds?: boolean;
};

/**
 * Gives what one relay holds, the newest first. Relays answer with as few events as they like, so the next page begins with the
 * second in which the last one ended:
 *
 *     newest: 9 8 7 7     until 7: 7 7 7 5     until 5: 5     until 4: nothing
 *
 * It is for the caller to say which page was the last one.
 */
export async function* readPages({
  ask,
  isEnough,
  until = Number.POSITIVE_INFINITY,
  repeatsSeconds = false,
}: PagesNeeds): AsyncGenerator<RelayPage> {
  const seen = new Set<string>();
  let end = until;
  for (let pages = 0; !isEnough(pages); pages++) {
    const answer = await ask(end < Number.POSITIVE_INFINITY ? { until: end } : {});
    const events = answer.events.toSorted((a, b) => b.created_at - a.created_at);
    const before = seen.size;
    for (const { id } of events) seen.add(id);
    const { count, oldest } = answer.sent ?? { count: events.length, oldest: events.at(-1)?.created_at ?? end };
    const hasNew = seen.size > before || oldest < end;
    // more events of one second than fit on a page would bar the way
    end = oldest < end || (hasNew && repeatsSeconds) ? oldest : end - 1;
    yield { events, complete: answer.complete, hasNew, count, next: end };
  }
}
