import type { Seconds } from '../flow/clock.ts';
import type { QueryResult } from './relay-pool.ts';

export type RelayPage = QueryResult & {
  /** Whether the page had events that stood on no page before. */
  readonly hasNew: boolean;
  /** How many events came, including those that failed their check. */
  readonly count: number;
  /** The second up to which the next page reaches. */
  readonly next: Seconds;
};

export type PagesNeeds = {
  /** Asks the relay for its events up to that second, or for its newest ones. */
  ask(range: { readonly until?: Seconds }): Promise<QueryResult>;
  /** Called before each request with the number of pages so far. True ends the reading. */
  isEnough(pages: number): boolean;
  /** Later events are not wanted. */
  readonly until?: Seconds | undefined;
  /**
   * Continues below a second only when that second gave nothing new. Otherwise it does so as soon as events of one second fill
   * a page.
   */
  readonly repeatsSeconds?: boolean;
};

/**
 * Returns the events of one relay page by page, the newest first. Relays choose how many events a page has, so the next page
 * begins with the second in which the last one ended:
 *
 *     newest: 9 8 7 7     until 7: 7 7 7 5     until 5: 5     until 4: nothing
 *
 * The caller decides which page is the last one.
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
    // without this, more events of one second than fit on a page would end the reading there
    end = oldest < end || (hasNew && repeatsSeconds) ? oldest : end - 1;
    yield { events, complete: answer.complete, hasNew, count, next: end };
  }
}
