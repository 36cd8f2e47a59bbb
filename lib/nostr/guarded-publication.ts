import { type Clock, every } from '../flow/clock.ts';
import type { NostrEvent } from './event.ts';
import type { RelayHealth } from './relay-health.ts';
import type { RelayPool } from './relay-pool.ts';
import { NoRelayReachedError } from './relay-publisher.ts';

export type GuardedNeeds = {
  readonly clock: Clock;
  /** Whether the event may still leave. Asked before each frame, again and again in between, and at the end. */
  current(): boolean;
  /** A pool of its own, whose sockets send nothing once the event may no longer leave. */
  openCarrier(): RelayPool;
  /** Every writable relay must take the event, not only the first. */
  readonly allRelays: boolean;
};

const CHECK_EVERY_MS = 25;

const lapsed = () => new Error('Publication is no longer authorised.');

/** Publishes over connections that end in the moment in which the permission does. Gives what the carrier learned. */
export async function publishOnCarrier(event: NostrEvent, needs: GuardedNeeds): Promise<readonly RelayHealth[]> {
  const { clock, current, openCarrier, allRelays } = needs;
  if (!current()) throw lapsed();
  const carrier = openCarrier();
  const stopChecks = every(clock, CHECK_EVERY_MS, () => {
    if (!current()) carrier.close();
  });
  try {
    const { held } = await carrier.publish(event);
    if (held) throw new NoRelayReachedError('every relay asked this device to slow down');
    if (allRelays) await carrier.settled();
    if (!current()) throw lapsed();
    const health = carrier.health();
    const missing = health.filter(({ write, lastPublishedAt }) => write && lastPublishedAt === undefined);
    if (allRelays && missing.length > 0) {
      const urls = missing.map(({ url }) => url).join(', ');
      throw new Error(`Room relay handover was not acknowledged by ${urls}`);
    }
    return health;
  } catch (error) {
    throw current() ? error : lapsed(); // what the carrier says of its own end tells nobody anything
  } finally {
    stopChecks();
    carrier.close();
  }
}
