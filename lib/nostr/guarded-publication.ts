import { type Clock, every } from '../flow/clock.ts';
import type { NostrEvent } from './event.ts';
import type { RelayHealth } from './relay-health.ts';
import { NoRelayReachedError } from './relay-publisher.ts';

/** Relay connections for a single publication. */
export type Carrier = {
  /** `held` is true when every relay has asked for a pause, so that nothing was sent. */
  publish(event: NostrEvent): Promise<{ readonly held: boolean }>;
  /** Resolves when every relay that can be reached has the event, or when the time limit has passed. */
  settled(): Promise<void>;
  health(): readonly RelayHealth[];
  close(): void;
};

export type GuardedNeeds = {
  /** Whether the event may still leave. It is asked before each frame, repeatedly in between, and at the end. */
  current(): boolean;
  /** Opens connections that send nothing once the event may no longer leave. */
  openCarrier(): Carrier;
  /** Every writable relay must accept the event, not only the first one. */
  readonly allRelays: boolean;
};

const CHECK_EVERY_MS = 25;

const lapsed = () => new Error('Publication is no longer authorised.');

/** Publishes over connections that close as soon as the event may no longer leave. Returns what those connections learned. */
export async function publishOnCarrier(
  event: NostrEvent,
  { current, openCarrier, allRelays }: GuardedNeeds,
  clock: Clock,
): Promise<readonly RelayHealth[]> {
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
    throw current() ? error : lapsed(); // the carrier's own error says nothing useful when it was closed on purpose
  } finally {
    stopChecks();
    carrier.close();
  }
}
