import type { RelayPool } from '../../../lib/nostr/relay-pool.ts';

/** One caller's share of a pool that several use. Which relays it has, and as whom, is not for one of them to change. */
export type PoolView = Omit<RelayPool, 'setRelays' | 'reconnect' | 'setAuthentication' | 'probe'>;

/** Closing the view ends what was begun through it, and nothing of the others. */
export function guardPool(pool: RelayPool, release: () => void): PoolView {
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
    subscribe(filters, onEvent, onStoredEnd) {
      mustBeOpen();
      return ending(pool.subscribe(filters, onEvent, onStoredEnd));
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
