import { type Clock, pause } from '../flow/clock.ts';
import type { Filter, NostrEvent } from '../nostr/event.ts';
import { matchesAny } from '../nostr/filter.ts';
import { readPages } from '../nostr/read-pages.ts';
import type { QueryResult, RelayPool } from '../nostr/relay-pool.ts';

export type RelayRead = {
  /** Each event once, the oldest first. Their ids and signatures are valid, and they match the request. */
  readonly events: readonly NostrEvent[];
  /** The relay holds no other matching events. */
  readonly isComplete: boolean;
};

/** Reads all events of one relay, or as many as it returns in time. Made for one run. The promise never rejects. */
export interface BoundedHistoryReader {
  read(url: string, filter: Filter, patience?: Patience): Promise<RelayRead>;
}

export type BoundedReaderNeeds = {
  readonly pool: Pick<RelayPool, 'query'>;
  readonly clock: Clock;
  /** No further request is sent once it aborts. */
  readonly signal: AbortSignal;
};

/** Relays may return fewer. */
const PAGE_EVENTS = 500;
/** A holder of a room's keys can write any number of events, and some relays return more than were requested. */
const MOST_EVENTS = 50_000;
/** No known relay returns fewer than this when it has more. */
const SMALLEST_FULL_PAGE = 20;

type Patience = {
  readonly answerMs: number;
  /** The pauses between attempts at a relay that asked for a pause, hung up or stayed silent. */
  readonly pausesMs: readonly number[];
};

const PATIENT: Patience = { answerMs: 15_000, pausesMs: [5000, 15_000] };
/** For a caller that waits for the answer, and can ask again. */
export const AWAITED: Patience = { answerMs: 8000, pausesMs: [2000] };

const UNANSWERED: QueryResult = { events: [], complete: false };

export function createBoundedReader({ pool, clock, signal }: BoundedReaderNeeds): BoundedHistoryReader {
  /** Relays that are not tried again in this run. */
  const givenUp = new Set<string>();

  async function ask(url: string, filter: Filter, patience: Patience): Promise<QueryResult> {
    for (const wait of [0, ...patience.pausesMs]) {
      if (wait > 0) await pause(clock, wait);
      if (signal.aborted || givenUp.has(url)) return UNANSWERED;
      const answer = await pool.query(url, [filter], patience.answerMs, MOST_EVENTS).catch(() => null);
      // a relay must not choose what is deleted by returning other events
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
        // one second fills a whole page, so it is unknown how many more events it has
        else isComplete = false;
      }
      return end(false);
    },
  };
}
