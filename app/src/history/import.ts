import { isHexKey, isRecord, isWholeNumber } from '../../../lib/check.ts';
import type { Seconds } from '../../../lib/flow/clock.ts';
import type { Filter, NostrEvent } from '../../../lib/nostr/event.ts';
import { matchesAny } from '../../../lib/nostr/filter.ts';
import { readPages } from '../../../lib/nostr/read-pages.ts';
import type { QueryResult } from '../../../lib/nostr/relay-pool.ts';

/** `authored`: what the person has signed. `addressed`: what names them as its reader. */
export type HistoryClass = 'authored' | 'addressed';

/** What is asked of a relay: all that it holds of one kind, between two seconds. */
export type HistoryImportRequest = {
  readonly version: 1;
  readonly class: HistoryClass;
  readonly person: string;
  readonly filter: Filter & { readonly kinds: readonly number[]; readonly since: Seconds; readonly until: Seconds };
  /** The event at which an earlier request ended. */
  readonly cursor?: { readonly createdAt: Seconds; readonly id: string };
};

/** How one page went. Only "complete" and "limited" say that nothing newer than its cursor is missing. */
export type ImportReceipt = {
  readonly relay: string;
  readonly request: HistoryImportRequest;
  readonly startedAt: Seconds;
  readonly finishedAt: Seconds;
  readonly terminal: 'complete' | 'limited' | 'closed' | 'timeout' | 'unavailable';
  readonly accepted: number;
  readonly duplicate: number;
  readonly invalid: number;
  readonly rejected: number;
  /** The second of the oldest event, or the one before when nothing older came. Missing when there was no event. */
  readonly cursor?: number;
  /** Of one second, the relay may hold more events than it gives at once: nobody can read those. */
  readonly isCrowded: boolean;
};

/** All that was asked for, also what another request has found before. */
export type ImportPage = { readonly receipt: ImportReceipt; readonly events: readonly NostrEvent[] };

/** What a relay gives for one question. Its connection has checked ids and signatures. */
export type RelayAnswer = Omit<QueryResult, 'complete'> & {
  readonly terminal: Exclude<ImportReceipt['terminal'], 'limited'>;
};

type HistoryImportNeeds = {
  readonly relays: readonly string[];
  readonly requests: readonly HistoryImportRequest[];
  read(relay: string, filter: Filter): Promise<RelayAnswer>;
  /** The next page is asked for when this one is done with. False ends that request. */
  take(page: ImportPage): Promise<boolean>;
  now(): Seconds;
};

const MOST_REQUESTS = 32;
const MOST_KINDS = 16;
export const PAGE_EVENTS = 500;
/** No relay is known to answer with fewer when there are more. */
const SMALLEST_FULL_PAGE = 20;
const LARGEST_KIND = 65_535;

/** Throws what is wrong with it. */
export function checkHistoryImportRequest(value: unknown): asserts value is HistoryImportRequest {
  const isKnown = isRecord(value) && value.version === 1 && ['authored', 'addressed'].includes(String(value.class));
  if (!isKnown) throw new Error('unsupported history import request');
  const { person, filter, cursor } = value;
  if (!isHexKey(person)) throw new Error('history import needs a 32-byte public key');
  if (!isRecord(filter) || filter.search !== undefined) throw new Error('history import does not support relay search');
  const { kinds, since, until, limit, authors, '#p': readers } = filter;
  const areKinds = Array.isArray(kinds) && kinds.length >= 1 && kinds.length <= MOST_KINDS;
  if (!areKinds || !kinds.every((kind) => isWithin(kind, 0, LARGEST_KIND))) {
    throw new Error('history import needs explicit supported event kinds');
  }
  if (!isWithin(until, 0) || !isWithin(since, 0, until)) throw new Error('history import needs a bounded time range');
  if (!isWithin(limit, 1, PAGE_EVENTS)) throw new Error(`history import limit must be 1-${PAGE_EVENTS}`);
  const isOnly = (named: unknown) => Array.isArray(named) && named.length === 1 && named[0] === person;
  if (value.class === 'authored' && !(isOnly(authors) && readers === undefined)) {
    throw new Error('authored history must name exactly the selected author');
  }
  if (value.class === 'addressed' && !(isOnly(readers) && authors === undefined)) {
    throw new Error('addressed history must name exactly the selected recipient');
  }
  const isCursor = isRecord(cursor) && isWithin(cursor.createdAt, 0) && isHexKey(cursor.id);
  if (cursor !== undefined && !isCursor) throw new Error('invalid history cursor');
}

const isWithin = (value: unknown, least: number, most = Number.POSITIVE_INFINITY): value is number =>
  isWholeNumber(value) && value >= least && value <= most;

type RequestParts = Pick<HistoryImportRequest, 'class' | 'person'> & {
  readonly kinds: readonly number[];
  readonly since: Seconds;
  readonly until: Seconds;
  readonly limit: number;
};

export function buildHistoryImportRequest(parts: RequestParts): HistoryImportRequest {
  const { class: side, person, kinds, since, until, limit } = parts;
  const whose = side === 'authored' ? { authors: [person] } : { '#p': [person] };
  const filter = { kinds: [...new Set(kinds)], since, until, limit, ...whose };
  const request = { version: 1, class: side, person, filter };
  checkHistoryImportRequest(request);
  return request;
}

/** Puts every request to every relay at the same time, and goes through what each holds, page by page, the newest first. */
export async function importHistoryFromRelays(needs: HistoryImportNeeds): Promise<void> {
  const { relays, requests } = needs;
  if (requests.length < 1 || requests.length > MOST_REQUESTS) {
    throw new Error(`provide 1-${MOST_REQUESTS} history import requests`);
  }
  for (const request of requests) checkHistoryImportRequest(request);
  const seen = new Set<string>();
  await Promise.all(relays.flatMap((relay) => requests.map((request) => importFromRelay(relay, request, seen, needs))));
}

async function importFromRelay(
  relay: string,
  request: HistoryImportRequest,
  seen: Set<string>,
  { read, take, now }: HistoryImportNeeds,
): Promise<void> {
  const { filter } = request;
  const asked = { at: now(), terminal: 'unavailable' as RelayAnswer['terminal'] };
  const pages = readPages({
    async ask(range) {
      asked.at = now();
      const answer = await read(relay, { ...filter, ...range });
      asked.terminal = answer.terminal;
      return { ...answer, complete: answer.terminal === 'complete' };
    },
    isEnough: () => false,
    until: filter.until,
  });
  let until = filter.until;
  let longestPage = SMALLEST_FULL_PAGE;
  for await (const { events, complete, count, next } of pages) {
    const wanted = events.filter((event) => matchesAny([filter], event));
    const fresh = wanted.filter(({ id }) => !seen.has(id));
    for (const { id } of fresh) seen.add(id);
    longestPage = Math.max(longestPage, count);
    const receipt: ImportReceipt = {
      relay,
      request: { ...request, filter: { ...filter, until } },
      startedAt: asked.at,
      finishedAt: now(),
      terminal: complete && count >= PAGE_EVENTS ? 'limited' : asked.terminal,
      accepted: fresh.length,
      duplicate: wanted.length - fresh.length,
      invalid: count - events.length,
      rejected: events.length - wanted.length,
      isCrowded: count === longestPage && events.every((event) => event.created_at === until),
      ...(count > 0 && { cursor: next }),
    };
    const goesOn = await take({ receipt, events: wanted });
    if (!goesOn || !complete || count === 0 || next < filter.since) return;
    until = next;
  }
}
