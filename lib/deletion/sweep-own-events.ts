import { publicKeyOf } from '../crypto/nostr-keys.ts';
import { type Clock, nowSeconds } from '../flow/clock.ts';
import type { RelayPool } from '../nostr/relay-pool.ts';
import { createBoundedReader } from './bounded-reader.ts';
import { requestsBy } from './deletion-request.ts';
import { createDeletionWriter } from './deletion-writer.ts';
import { type Cleared, deleteLeftovers, mergeCleared } from './leftovers.ts';

/** One relay at a time is asked for its events, and to delete them. */
export type DeletionPool = Pick<RelayPool, 'query' | 'publishQuietly'>;

export type OwnEventsNeeds = {
  readonly pool: DeletionPool;
  readonly relays: readonly string[];
  /** Deletes the events that these keys have signed. With `kinds`, only events of these kinds. */
  readonly keys: readonly { readonly sk: Uint8Array; readonly kinds?: readonly number[] }[];
  readonly clock: Clock;
  /** No further request is sent after this time. */
  readonly timeoutMs?: number | undefined;
};

/** Relays limit devices that have written many events. */
const LONGEST_MS = 30 * 60_000;

/** Asks for the deletion of all events that these keys have signed. The promise never rejects because of a relay. */
export async function sweepOwnEvents(needs: OwnEventsNeeds): Promise<Cleared> {
  const { pool, relays, keys, clock, timeoutMs = LONGEST_MS } = needs;
  const late = new AbortController();
  const stop = clock.later(() => late.abort(), timeoutMs);
  const own = { pool, clock, signal: late.signal };
  const tools = { reader: createBoundedReader(own), writer: createDeletionWriter(own), now: () => nowSeconds(clock) };
  const cleared: Cleared[] = [];
  for (const { sk, kinds } of keys) {
    const filter = { authors: [publicKeyOf(sk)], ...(kinds && { kinds }) };
    cleared.push(await deleteLeftovers(tools, { relays, filter, requests: requestsBy(sk) }));
  }
  stop();
  return mergeCleared(cleared);
}
