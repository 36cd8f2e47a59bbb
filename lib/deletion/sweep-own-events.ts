import { publicKeyOf } from '../crypto/nostr-keys.ts';
import { type Clock, nowSeconds } from '../flow/clock.ts';
import type { RelayPool } from '../nostr/relay-pool.ts';
import { createBoundedReader } from './bounded-reader.ts';
import { requestsBy } from './deletion-request.ts';
import { createDeletionWriter } from './deletion-writer.ts';
import { type Cleared, deleteLeftovers, mergeCleared } from './leftovers.ts';

/** One relay at a time is asked what it has, and to delete it. */
export type DeletionPool = Pick<RelayPool, 'query' | 'publishQuietly'>;

export type OwnEventsNeeds = {
  readonly pool: DeletionPool;
  readonly relays: readonly string[];
  /** What they have signed goes; where kinds are named, no other. */
  readonly keys: readonly { readonly sk: Uint8Array; readonly kinds?: readonly number[] }[];
  readonly clock: Clock;
  /** Nothing more is asked for after that. */
  readonly timeoutMs?: number | undefined;
};

/** Relays have little patience with somebody who has written a lot. */
const LONGEST_MS = 30 * 60_000;

/** Has everything deleted that these keys have written there. Never fails for a relay. */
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
