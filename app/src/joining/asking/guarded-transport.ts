import type { PoolView } from '../../relays/pool-view.ts';

/** A connection that can hold back, up to the last moment, what nobody wants to say any more. */
export type GuardedTransport = Pick<PoolView, 'subscribe' | 'publishGuarded' | 'close'>;
