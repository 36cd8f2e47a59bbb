import { type Clock, pause } from '../flow/clock.ts';
import type { Filter, NostrEvent } from '../nostr/event.ts';
import { matchesAny } from '../nostr/filter.ts';
import { readPages } from '../nostr/read-pages.ts';
import type { QueryResult, RelayPool } from '../nostr/relay-pool.ts';

export type RelayRead = {
  /** Each once, the oldest first. Their ids and signatures are right, and they are what was asked for. */
  readonly events: readonly NostrEvent[];
  /** The relay holds no others. */
  readonly isComplete: boolean;
};

/** Reads what one relay holds, to the end, or as far as it answers in good time. Made for one run. Never fails. */
export interface BoundedHistoryReader {
  read(url: string, filter: Filter, patience?: Patience): Promise<RelayRead>;
}

export type BoundedReaderNeeds = {
  readonly pool: Pick<RelayPool, 'query'>;
  readonly clock: Clock;
  /** Nothing more is asked once it aborts. */
  readonly signal: AbortSignal;
};

/** Relays answer with fewer as they like. */
const PAGE_EVENTS = 500;
/** Whoever knows a room's keys can write into it without end, and some relays send everything, however little was asked for. */
const MOST_EVENTS = 50_000;
/** No relay is known to answer with fewer when there are more. */
const SMALLEST_FULL_PAGE = 20;

type Patience = {
  readonly answerMs: number;
  /** Between the tries of a relay that asked for a pause, hung up or said nothing. */
  readonly pausesMs: readonly number[];
};

const PATIENT: Patience = { answerMs: 15_000, pausesMs: [5000, 15_000] };
/** For somebody who waits for the answer, and can ask again. */
export const AWAITED: Patience = { answerMs: 8000, pausesMs: [2000] };

const UNANSWERED: QueryResult = { events: [], complete: false };

export function createBoundedReader({ pool, clock, signal }: BoundedReaderNeeds): BoundedHistoryReader {
  /** Nobody waits for a relay again and again in one run. */
  const givenUp = new Set<string>();

  async function ask(url: string, filter: Filter, patience: Patience): Promise<QueryResult> {
    for (const wait of [0, ...patience.pausesMs]) {
      if (wait > 0) await pause(clock, wait);
      if (signal.aborted || givenUp.has(url)) return UNANSWERED;
      const answer = await pool.query(url, [filter], patience.answerMs, MOST_EVENTS).catch(() => null);
      // a relay must not choose what is deleted because it was found
      if (answer?.complete) {
        return { events: answer.events.filter((event) => matchesAny([filter], event)), complete: true };
      }
    }
    givenUp.add(url);
    return UNANSWERED;
  }

  return {
    async read(url, wanted, patience = PATIENT) {
      const found = new Map<string, NostrEvent>();
      let isComplete = true;
      let longestPage = SMALLEST_FULL_PAGE;
      const end = (isWhole: boolean): RelayRead => ({
        events: [...found.values()].sort((a, b) => a.created_at - b.created_at || (a.id < b.id ? -1 : 1)),
        isComplete: isWhole,
      });

      const pages = readPages({
        ask: (range) => ask(url, { ...wanted, limit: PAGE_EVENTS, ...range }, patience),
        isEnough: () => found.size >= MOST_EVENTS,
        until: wanted.until,
        repeatsSeconds: true,
      });
      for await (const { events, complete, hasNew } of pages) {
        if (!complete) return end(false);
        for (const event of events) found.set(event.id, event);
        if (hasNew) longestPage = Math.max(longestPage, events.length);
        else if (events.length < longestPage) return end(isComplete);
        // as many events of one second as the relay gives at once: nobody can tell how many more that second has
        else isComplete = false;
      }
      return end(false);
    },
  };
}
