import { type Clock, nowSeconds, type Seconds } from '../../../../lib/flow/clock.ts';
import { GIFT_WRAP_KIND } from '../../../../lib/gift-wrap/layers.ts';
import type { NostrEvent } from '../../../../lib/nostr/event.ts';
import { readPages } from '../../../../lib/nostr/read-pages.ts';
import type { QueryResult } from '../../../../lib/nostr/relay-pool.ts';
import type { PoolView } from '../../relays/pool-view.ts';
import { INBOX_SECONDS, type ReadSpan } from './kept-copies.ts';

/** A connection with one relay alone, so that the reader is told when that relay is back. */
export type InboxPool = Pick<PoolView, 'subscribe' | 'query' | 'health' | 'connected' | 'onConnection' | 'close'> & {
  /** Tells the relay who reads there, if the signer is there. */
  identify(): void;
};

export type RelayReaderNeeds = {
  readonly account: string;
  readonly clock: Clock;
  readonly url: string;
  readonly pool: InboxPool;
  /** The labels of wraps that are no messages. */
  readonly labels?: readonly string[] | undefined;
  /** How old the oldest may be that is asked for, counted from the time at which the relay was last read. */
  readonly reachSeconds?: Seconds | undefined;
  /** How far it was read before. */
  spanBefore(): ReadSpan | null;
  /** False for a copy that need not be opened, or waits already. */
  isNew(copy: NostrEvent): boolean;
  take(copy: NostrEvent): void;
  /** Resolves when there is place for another page. */
  opened(): Promise<void>;
  /** The state is another one now. `hasTaken`: some copies were new. */
  onChange(hasTaken: boolean): void;
};

export interface RelayReader {
  readonly url: string;
  /** `full`: it has more than this run has places for. `unknown`: it gives nothing unless it knows who reads. */
  readonly state: 'reading' | 'full' | 'silent' | 'unknown' | 'whole';
  /** No connection has stood since reading began, for so long that no person waits for it. */
  readonly isAway: boolean;
  /** Once it has given everything: how far that was, for the next time. */
  readonly span: ReadSpan | null;
  /** Goes on where it stopped for want of places. */
  goOn(): void;
  /** Begins another run, in which so many copies have a place. */
  next(places: number): void;
  close(): void;
}

const PAGE = 128;
/** Whatever is on them, they have to be carried. */
const MOST_PAGES_A_RUN = 64;
const AWAY_MS = 2_000;
/** The dates of copies lie up to two days back, on purpose. */
const OVERLAP_SECONDS = 2 * 86_400 + 3_600;
/** A relay may have got an old copy late. */
const WHOLE_AFTER_SECONDS = 86_400;
/**
 * A reader finds a copy that reaches the relay late only if it is no older than this then. They may look once more on the same day, when
 * they do not ask for old copies, and what they ask for on the next day counts from that look.
 */
export const OLDEST_LATE_SECONDS = INBOX_SECONDS - WHOLE_AFTER_SECONDS;

/** Reads the account's inbox on one relay: what comes in and, page by page, what it holds. */
export function createRelayReader(needs: RelayReaderNeeds): RelayReader {
  const {
    account,
    clock,
    url,
    pool,
    labels,
    reachSeconds = INBOX_SECONDS,
    spanBefore,
    isNew,
    take,
    opened,
    onChange,
  } = needs;
  const filter = { kinds: [GIFT_WRAP_KIND], '#p': [account], ...(labels && { '#l': labels }) };
  let state: RelayReader['state'] = 'reading';
  let span: ReadSpan | null = null;
  let places = 0;
  let pages = 0;
  /** Everything after this date has been taken. */
  let until = Number.POSITIVE_INFINITY;
  let startedAt = 0;
  /** When it gave everything, if this run reads it to the end. */
  let wholeAt = 0;
  /** Something newer may be there: it had no place, or there was no connection. */
  let isOverrun = false;
  let wasAway = false;
  let isAway = false;
  let isAsking = false;
  let isClosed = false;

  const oldest = () => Math.max(0, nowSeconds(clock) - reachSeconds);

  function begin(): void {
    until = Number.POSITIVE_INFINITY;
    startedAt = nowSeconds(clock);
    isOverrun = false;
    state = 'reading';
  }

  /** Gives whether there was a place for it. */
  function receive(copy: NostrEvent): boolean {
    if (!isNew(copy)) return true;
    if (places === 0) return false;
    places--;
    take(copy);
    return true;
  }

  async function read(): Promise<void> {
    if (isAsking || isClosed) return;
    isAsking = true;
    state = 'reading';
    const before = places;
    while (state === 'reading' && !isClosed) await readOn();
    isAsking = false;
    if (!isClosed) onChange(places < before);
  }

  /** Goes on reading from the place where it stopped. */
  async function readOn(): Promise<void> {
    for await (const page of readPages({ ask, isEnough: () => isClosed || pages === 0, until })) {
      if (isClosed) return;
      const left = page.events.find((copy) => !receive(copy));
      if (left) {
        until = left.created_at;
        state = 'full';
        return;
      }
      if (!page.complete) {
        state = isUnknown() ? 'unknown' : 'silent';
        return;
      }
      if (page.events.length === 0) {
        reachEnd();
        return;
      }
      until = page.next;
    }
    state = 'full';
  }

  function reachEnd(): void {
    if (isOverrun) {
      begin();
      return;
    }
    state = 'whole';
    span = { at: startedAt, wholeAt };
  }

  async function ask(range: { readonly until?: Seconds }): Promise<QueryResult> {
    const now = nowSeconds(clock);
    const kept = spanBefore();
    // a date that lies ahead is that of a wrong clock
    const before = kept && kept.at <= now ? kept : null;
    const isWholeDue = !before || before.wholeAt < now - WHOLE_AFTER_SECONDS;
    const since = Math.max(0, (before?.at ?? now) - (isWholeDue ? reachSeconds : OVERLAP_SECONDS));
    wholeAt = isWholeDue ? startedAt : before.wholeAt;
    pages--;
    await opened();
    if (isClosed || until < since) return { events: [], complete: true };
    return pool.query(url, [{ ...filter, since, limit: PAGE, ...range }]);
  }

  const isUnknown = () =>
    pool
      .health()
      .some(
        ({ readEvidence, authentication }) => readEvidence === 'authentication-required' || authentication === 'failed',
      );

  /** What came while it was away may be older than what the subscription gives again. */
  function connectionChanged(): void {
    if (!pool.connected) {
      wasAway = true;
      return;
    }
    isOverrun ||= wasAway;
    wasAway = false;
    isAway = false;
    if (state === 'whole') begin();
    void read();
  }

  begin();
  const endings = [
    clock.later(() => {
      isAway = !pool.connected;
      if (isAway) onChange(false);
    }, AWAY_MS),
    pool.onConnection(connectionChanged),
    pool.subscribe(
      [{ ...filter, since: oldest(), limit: PAGE }],
      (copy) => {
        if (!receive(copy)) isOverrun = true;
      },
      // later: it may be told during the call that subscribes
      () => queueMicrotask(() => !isClosed && isUnknown() && pool.identify()),
    ),
  ];

  return {
    url,
    get state() {
      return state === 'whole' && isOverrun ? 'full' : state;
    },
    get isAway() {
      return isAway;
    },
    get span() {
      return span;
    },
    goOn: () => state === 'full' && void read(),
    next(most) {
      places = most;
      pages = MOST_PAGES_A_RUN;
      if (state === 'whole') begin();
      void read();
    },
    close() {
      isClosed = true;
      for (const end of endings) end();
      pool.close();
    },
  };
}
