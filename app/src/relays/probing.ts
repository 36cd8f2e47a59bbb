import type { Clock } from '../../../lib/flow/clock.ts';
import type { RelayPool } from '../../../lib/nostr/relay-pool.ts';

export type ProbeNeeds = {
  readonly clock: Clock;
  /** A fraction below 1. */
  random(): number;
  /** Whether anybody looks at the page. */
  isVisible(): boolean;
};

const INTERVAL_MS = 30_000;
const BETWEEN_ROUNDS_MS = 10_000;
const ROUND_SPREAD_MS = 2_000;

/** Finds connections that are dead without knowing it. Pools that were made together do not probe together. Gives its end. */
export function probeRegularly(pool: Pick<RelayPool, 'probe' | 'publishing'>, needs: ProbeNeeds): () => void {
  const { clock, random, isVisible } = needs;
  const next = () =>
    clock.later(
      () => {
        stop = next();
        if (isVisible() && !pool.publishing) void pool.probe().catch(() => {}); // what it found stands in the pool's health
      },
      INTERVAL_MS * (1 + random() / 2),
    );
  let stop = next();
  return () => stop();
}

/** Page events come in bursts: those who ask within one get the same round. */
export function createProbeRounds({ clock, random }: ProbeNeeds, pools: () => readonly Pick<RelayPool, 'probe'>[]) {
  let pending: Promise<void> | null = null;
  let lastAt = Number.NEGATIVE_INFINITY;

  return (): Promise<void> => {
    const wait = Math.max(0, lastAt + BETWEEN_ROUNDS_MS - clock.nowMs()) + Math.floor(random() * ROUND_SPREAD_MS);
    pending ??= new Promise((resolve) => {
      clock.later(() => {
        lastAt = clock.nowMs();
        pending = null;
        resolve(Promise.allSettled(pools().map((pool) => pool.probe())).then(() => {}));
      }, wait);
    });
    return pending;
  };
}
