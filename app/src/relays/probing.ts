import type { Clock } from '../../../lib/flow/clock.ts';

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

/** Runs again and again while somebody looks at the page. Gives its end. */
export function probeRegularly({ clock, random, isVisible }: ProbeNeeds, probe: () => void): () => void {
  const next = () =>
    clock.later(
      () => {
        stop = next();
        if (isVisible()) probe();
      },
      INTERVAL_MS * (1 + random() / 2),
    );
  let stop = next();
  return () => stop();
}

/** Page events come in bursts: those who ask within one get the same round. */
export function createProbeRounds({ clock, random }: ProbeNeeds, probe: () => Promise<void>): () => Promise<void> {
  let pending: Promise<void> | null = null;
  let lastAt = Number.NEGATIVE_INFINITY;

  return () => {
    const wait = Math.max(0, lastAt + BETWEEN_ROUNDS_MS - clock.steadyMs()) + Math.floor(random() * ROUND_SPREAD_MS);
    pending ??= new Promise((resolve) => {
      clock.later(() => {
        lastAt = clock.steadyMs();
        pending = null;
        resolve(probe());
      }, wait);
    });
    return pending;
  };
}
