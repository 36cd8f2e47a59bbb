import type { RelayPool } from '../../../lib/nostr/relay-pool.ts';

/** One caller's share of a pool that several use. */
export type PoolView = Pick<
  RelayPool,
  'closed' | 'connected' | 'onConnection' | 'describe' | 'health' | 'publish' | 'subscribe' | 'close'
>;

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
    describe: () => pool.describe(),
    health: () => pool.health(),
    onConnection(listener) {
      mustBeOpen();
      return ending(pool.onConnection(listener));
    },
    subscribe(filters, onEvent, onStoredEnd) {
      mustBeOpen();
      return ending(pool.subscribe(filters, onEvent, onStoredEnd));
    },
    async publish(event) {
      mustBeOpen();
      await pool.publish(event);
    },
    close() {
      if (closed) return;
      closed = true;
      for (const end of endings) end();
      release();
    },
  };
}
