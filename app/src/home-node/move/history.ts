import { AWAITED, createBoundedReader } from '../../../../lib/deletion/bounded-reader.ts';
import { DELETION_KIND } from '../../../../lib/deletion/deletion-request.ts';
import { type Clock, nowSeconds, pause, type Seconds } from '../../../../lib/flow/clock.ts';
import { readSeconds, soleTag } from '../../../../lib/home-node/node-event.ts';
import type { NostrEvent } from '../../../../lib/nostr/event.ts';
import type { PoolView } from '../../relays/pool-view.ts';

export type HistoryNeeds = {
  readonly events: readonly NostrEvent[];
  /** The room's relay on the node. */
  readonly target: Pick<PoolView, 'describe' | 'publish' | 'query'>;
  readonly clock: Clock;
  readonly signal: AbortSignal;
  progress?(done: number, all: number): void;
};

const MOST_EVENTS = 100_000;
const MOST_BYTES = 134_217_728;
const BATCH = 32;
const READ_MS = 10_000;
/** Before each try. One that comes while the device still signs in there may fail. */
const PAUSES_MS = [0, 1000, 5000];
const NAMED_IN_QUESTION = 100;

/** A node takes no more than that. */
export class HistoryTooLongError extends Error {
  override readonly name = 'HistoryTooLongError';
}

/**
 * Sees to it that the node has these events, just as they are. What somebody else has brought there already is not sent again. Gives
 * how many there are.
 */
export async function transferNodeHistory({
  target,
  clock,
  signal,
  progress,
  ...given
}: HistoryNeeds): Promise<number> {
  const now = nowSeconds(clock);
  const events = [
    ...new Map(given.events.filter((event) => !isOver(event, now)).map((each) => [each.id, each])).values(),
  ];
  const size = events.reduce((sum, { content }) => sum + content.length, 0);
  if (events.length > MOST_EVENTS || size > MOST_BYTES)
    throw new HistoryTooLongError('History exceeds migration bounds');

  async function read(ids: readonly string[]): Promise<readonly NostrEvent[]> {
    const [relay] = target.describe();
    for (const wait of PAUSES_MS) {
      if (wait > 0) await pause(clock, wait);
      signal.throwIfAborted();
      const { events, complete } = await target.query(relay?.url ?? '', [{ ids }], READ_MS, ids.length + 1);
      if (complete) return events;
    }
    throw new Error('Node history readback did not complete');
  }

  async function missingOf(batch: readonly NostrEvent[]): Promise<readonly NostrEvent[]> {
    const found = await read(batch.map(({ id }) => id));
    const held = new Map(found.map((event) => [event.id, event]));
    for (const { id, sig } of batch) {
      if ((held.get(id)?.sig ?? sig) !== sig) throw new Error('Node changed original history');
    }
    return batch.filter(({ id }) => !held.has(id));
  }

  for (let at = 0; at < events.length; at += BATCH) {
    progress?.(at, events.length);
    const batch = events.slice(at, at + BATCH);
    const missing = await missingOf(batch);
    if (missing.length === 0) continue;
    await Promise.all(missing.map((event) => target.publish(event)));
    // what it says that it has taken may be another thing than what it gives to the others
    if ((await missingOf(missing)).length > 0) throw new Error('Node did not retain original history');
  }
  return events.length;
}

export type DeletionNeeds = {
  readonly pool: Pick<PoolView, 'query'>;
  /** Those of its relays that are asked. */
  readonly relays: readonly string[];
  readonly clock: Clock;
  readonly signal: AbortSignal;
};

/** Leaves out what its authors have deleted, and adds their requests: on the node, too, nobody may bring it back. */
export async function withoutDeleted(
  events: readonly NostrEvent[],
  { pool, relays, clock, signal }: DeletionNeeds,
): Promise<readonly NostrEvent[]> {
  const authorOf = new Map(events.map(({ id, pubkey }) => [id, pubkey]));
  const authors = [...new Set(authorOf.values())];
  const reader = createBoundedReader({ pool, clock, signal });
  const requests = new Map<string, NostrEvent>();
  for (let at = 0; at < authors.length; at += NAMED_IN_QUESTION) {
    const question = { kinds: [DELETION_KIND], authors: authors.slice(at, at + NAMED_IN_QUESTION) };
    for (const url of relays) {
      for (const event of (await reader.read(url, question, AWAITED)).events) requests.set(event.id, event);
    }
  }
  const namedIn = ({ tags, pubkey }: NostrEvent) =>
    tags.flatMap(([tag, id = '']) => (tag === 'e' && authorOf.get(id) === pubkey ? id : []));
  const deleted = new Set([...requests.values()].flatMap(namedIn));
  return [
    ...[...requests.values()].filter((request) => namedIn(request).length > 0),
    ...events.filter(({ id }) => !deleted.has(id)),
  ];
}

const isOver = (event: NostrEvent, now: Seconds) =>
  event.tags.some(([name]) => name === 'expiration') && (readSeconds(soleTag(event, 'expiration')) ?? 0) <= now;
