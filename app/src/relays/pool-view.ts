import type { PublishEvidence } from '../../../lib/nostr/delivery-evidence.ts';
import type { Filter, NostrEvent } from '../../../lib/nostr/event.ts';
import type { Published } from '../../../lib/nostr/pool-publisher.ts';
import type { RelayHealth } from '../../../lib/nostr/relay-health.ts';
import type { GuardedOptions, QueryResult } from '../../../lib/nostr/relay-pool.ts';
import type { OnStoredEnd, RelayDescription, SubscriptionTerms, Transport } from '../../../lib/nostr/transport.ts';

/** One caller's share of a pool that several use. Which relays it has, and as whom, is not for one of them to change. */
export interface PoolView extends Transport {
  readonly closed: boolean;
  /** The person's own relay, where a room goes over that and no other, whether or not it can be reached. */
  readonly ownRelay?: string | null;
  /** Whether any relay is connected now. */
  readonly connected: boolean;
  /** Told when that changes. */
  onConnection(listener: () => void): () => void;
  /** Told when a relay that had asked for a pause takes events again. What waits is best sent during the call. */
  onWritable(listener: () => void): () => void;
  describe(): readonly RelayDescription[];
  health(): readonly RelayHealth[];

  subscribe(
    filters: readonly Filter[],
    onEvent: (event: NostrEvent, source: string, isStored: boolean) => void,
    onStoredEnd?: OnStoredEnd,
    terms?: SubscriptionTerms,
  ): () => void;
  /** What one relay holds. An answer that did not come in time, or not in full, is not complete. */
  query(url: string, filters: readonly Filter[], timeoutMs?: number, mostEvents?: number): Promise<QueryResult>;

  /** Resolves with the first relay that takes the event; the others are still tried. */
  publish(event: NostrEvent): Promise<Published>;
  /** One attempt at one relay. No failure is remembered. */
  publishQuietly(url: string, event: NostrEvent): Promise<void>;
  /** Whatever has not left when `authorised` says no, or the view closes, does not leave any more. */
  publishGuarded(event: NostrEvent, authorised: () => boolean, options?: GuardedOptions): Promise<void>;
  /** What is known of an event's way to the relays; null when nothing is. */
  publishEvidence(id: string): PublishEvidence | null;
  /** Asks the relays at once whether they hold the event. `publishEvidence` then tells. */
  askBack(id: string): void;
  readonly publishing: boolean;
  /** Resolves when what is being published has reached every relay that can be reached, or when time is up. */
  settled(timeoutMs?: number): Promise<void>;
}

/** A pool stops waiting for stored events after a while, whether a relay has answered or not. */
export const hasAnswered = (pool: Pick<PoolView, 'health'>): boolean =>
  pool.health().some(({ readEvidence }) => readEvidence === 'confirmed');

/** Closing the view ends what was begun through it, and nothing of the others. */
export function guardPool(pool: PoolView, release: () => void): PoolView {
  const endings = new Set<() => void>();
  let closed = false;

  /** Runs once, by the caller or by the view's end. */
  function ending(end: () => void): () => void {
    const own = () => {
      if (endings.delete(own)) end();
    };
    endings.add(own);
    return own;
  }

  function mustBeOpen(): void {
    if (closed) throw new Error('pool is closed');
  }

  return {
    get closed() {
      return closed || pool.closed;
    },
    get connected() {
      return !closed && pool.connected;
    },
    get publishing() {
      return pool.publishing;
    },
    describe: () => pool.describe(),
    health: () => pool.health(),
    settled: (timeoutMs) => pool.settled(timeoutMs),
    publishEvidence: (id) => pool.publishEvidence(id),
    askBack: (id) => pool.askBack(id),
    onConnection(listener) {
      mustBeOpen();
      return ending(pool.onConnection(listener));
    },
    onWritable(listener) {
      mustBeOpen();
      return ending(pool.onWritable(listener));
    },
    subscribe(...wanted) {
      mustBeOpen();
      return ending(pool.subscribe(...wanted));
    },
    async query(...question) {
      mustBeOpen();
      return pool.query(...question);
    },
    async publish(event) {
      mustBeOpen();
      return pool.publish(event);
    },
    async publishQuietly(url, event) {
      mustBeOpen();
      return pool.publishQuietly(url, event);
    },
    async publishGuarded(event, authorised, options) {
      mustBeOpen();
      // not the pool's end but the caller's own ends what it wanted to say
      return pool.publishGuarded(event, () => !closed && authorised(), options);
    },
    close() {
      if (closed) return;
      closed = true;
      for (const end of endings) end();
      release();
    },
  };
}
