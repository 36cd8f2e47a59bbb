import type { PoolView } from '../../relays/pool-view.ts';

/** A connection that can hold back an event, up to the last moment, when the guest has given up. */
export type GuardedTransport = Pick<PoolView, 'subscribe' | 'publishGuarded' | 'close'>;
