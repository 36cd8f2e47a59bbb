import { utf8 } from '../../crypto/bytes.ts';
import { type Clock, pause } from '../../flow/clock.ts';
import { untilAborted } from '../../flow/until-aborted.ts';
import type { Filter, NostrEvent } from '../../nostr/event.ts';
import { readPages } from '../../nostr/read-pages.ts';
import type { RelayBackoff } from '../../nostr/relay-backoff.ts';
import type { QueryResult } from '../../nostr/relay-pool.ts';
import { createSlices } from '../../nostr/slices.ts';
import type { StoredQuery } from '../../room/events/stored-query.ts';
import { readReached } from './read-reached.ts';
import type { BoardRelay } from './relay-list.ts';

export type StoredQueryNeeds = {
  readonly relays: readonly BoardRelay[];
  readonly clock: Clock;
  readonly backoff: Pick<RelayBackoff, 'readHeldUntil' | 'failing' | 'failed'>;
  /** A relay that says nothing for so long is not available. */
  readonly timeoutMs: number;
  /** Whether the answer waits for no relay that is out of reach, once another one has answered. */
  readonly leavesUnreached?: boolean;
  /** The keys with which members are known to sign. */
  signers(): Iterable<string>;
};

type Reading = {
  /** Hands on events, but only those that count. */
  handOn(events: readonly NostrEvent[]): Promise<void>;
  ask(filter: Filter): Promise<QueryResult>;
  signers(): ReadonlySet<string>;
};

const MOST_QUESTION_BYTES = 65_536;
/** Relays answer with fewer as they like. */
const PAGE_EVENTS = 500;
/** No relay is known to answer with fewer when there are more. */
const SMALLEST_FULL_PAGE = 100;
/** A relay can make up events without end. */
const MOST_PAGES = 400;
/** The most authors in one question. */
const MOST_AUTHORS = 256;

const NOTHING: QueryResult = { events: [], complete: true };

/** Asks each relay for all that it holds, page by page. */
export function createStoredQuery(needs: StoredQueryNeeds): StoredQuery {
  const { relays, clock, backoff, timeoutMs, signers, leavesUnreached = false } = needs;
  const inSlices = createSlices(clock);

  /** A relay that breaks off a long answer, or asks for a pause in it, is asked for that page once more. */
  function askRelay({ url, pool }: BoardRelay, signal: AbortSignal): Reading['ask'] {
    let mayBreakOff = false;
    return async (filter) => {
      const ask = () =>
        untilAborted(pool.query(url, [filter], timeoutMs, undefined, { isPatient: true, signal }), signal);
      const answer = await ask();
      const held = backoff.readHeldUntil(url) - clock.steadyMs();
      if (answer.complete || !mayBreakOff || held > timeoutMs) {
        mayBreakOff = answer.complete;
        return answer;
      }
      await untilAborted(pause(clock, Math.max(0, held)), signal);
      return ask();
    };
  }

  return async (filters, onEvent, signal) => {
    signal?.throwIfAborted();
    checkFilters(filters);
    const failure = new AbortController();
    const ending = signal ? AbortSignal.any([signal, failure.signal]) : failure.signal;
    const named = new Set<string>();
    let isAnswered = false;

    async function read(relay: BoardRelay): Promise<boolean> {
      const told = new Set<string>();
      const tell = (event: NostrEvent) => {
        if (ending.aborted || isAnswered || told.has(event.id)) return;
        told.add(event.id);
        named.add(event.pubkey);
        try {
          onEvent(event, relay.address);
        } catch (error) {
          failure.abort(error);
        }
      };
      const reading: Reading = {
        ask: askRelay(relay, ending),
        signers: () => new Set([...signers(), ...named]),
        handOn: (events) =>
          new Promise((resolve) => {
            for (const event of events) inSlices(() => tell(event));
            inSlices(resolve);
          }),
      };
      for (const filter of filters) if (!(await readFilter(filter, reading))) return false;
      return true;
    }

    const reading = leavesUnreached
      ? readReached(relays, read, { clock, backoff, timeoutMs })
      : Promise.all(relays.map(read));
    const areWhole = await reading;
    isAnswered = true;
    ending.throwIfAborted();
    const addresses = relays.map(({ address }) => address);
    return {
      queried: addresses,
      eosed: addresses.filter((_, index) => areWhole[index]),
      unavailable: addresses.filter((_, index) => !areWhole[index]),
    };
  };
}

function checkFilters(filters: readonly Filter[]): void {
  if (filters.length === 0) throw new Error('Stored query needs a filter');
  if (utf8(JSON.stringify(filters)).length > MOST_QUESTION_BYTES) throw new Error('Stored query filter is too large');
}

/** Gives whether the relay has given all that it holds, or as much as was wanted. */
async function readFilter(filter: Filter, reading: Reading): Promise<boolean> {
  const { ids, limit = ids?.length ?? Number.POSITIVE_INFINITY, since = 0, until } = filter;
  const found = new Set<string>();
  const flooded: number[] = [];
  let longestPage = SMALLEST_FULL_PAGE;
  let pageEvents = Math.min(limit, PAGE_EVENTS);
  let isWhole = false;

  const pages = readPages({
    ask: async (range) =>
      range.until !== undefined && range.until < since
        ? NOTHING
        : reading.ask({ ...filter, ...range, limit: pageEvents }),
    isEnough: (count) => isWhole || count === MOST_PAGES,
    until,
    repeatsSeconds: true,
  });
  for await (const { events, complete, count, hasNew, next } of pages) {
    const wanted = events.filter(({ id }) => !found.has(id)).slice(0, limit - found.size);
    for (const { id } of wanted) found.add(id);
    await reading.handOn(wanted);
    if (!complete) return false;
    isWhole = found.size >= limit || (!hasNew && count < longestPage);
    // there is no telling how many more events that second has
    if (!isWhole && !hasNew) flooded.push(next + 1);
    longestPage = Math.max(longestPage, count);
    pageEvents = PAGE_EVENTS;
  }
  return isWhole && readFlooded(filter, flooded, reading);
}

/**
 * Strangers can fill a second with more events than a relay gives at once, but they can't sign as members. Who these are, the
 * other events may have told only now.
 */
async function readFlooded(filter: Filter, seconds: readonly number[], reading: Reading): Promise<boolean> {
  if (seconds.length === 0 || filter.authors) return true;
  const asked = new Set<string>();
  for (;;) {
    const authors = [...reading.signers()].filter((signer) => !asked.has(signer)).slice(0, MOST_AUTHORS);
    if (authors.length === 0) return asked.size > 0;
    for (const author of authors) asked.add(author);
    for (const second of seconds) {
      const { events, complete } = await reading.ask({ ...filter, authors, since: second, until: second });
      await reading.handOn(events);
      if (!complete) return false;
    }
  }
}
