import type { Clock } from '../../../lib/flow/clock.ts';

export type ProbeNeeds = {
  readonly clock: Clock;
  /** A fraction below 1. */
  random(): number;
  /** Whether the person may see the page. */
  isVisible(): boolean;
};

const INTERVAL_MS = 30_000;
const HIDDEN_INTERVAL_MS = 3 * 60_000;
/** Engines let the timers of hidden pages wait for up to a minute. */
const LATEST_TIMER_MS = 70_000;
const BETWEEN_ROUNDS_MS = 10_000;
const ROUND_SPREAD_MS = 2_000;

/**
 * Runs again and again, more seldom while the page is hidden, where messages and calls are awaited as well. A computer that has slept has
 * lost its connections without a word: then it runs at once.
 */
export function probeRegularly({ clock, random, isVisible }: ProbeNeeds, probe: () => void): () => void {
  let probedAt = clock.steadyMs();

  function next(): () => void {
    const wait = INTERVAL_MS * (1 + random() / 2);
    const dueAt = clock.steadyMs() + wait;
    return clock.later(() => {
      stop = next();
      const now = clock.steadyMs();
      if (!isVisible() && now - probedAt < HIDDEN_INTERVAL_MS && now - dueAt < LATEST_TIMER_MS) return;
      probedAt = now;
      probe();
    }, wait);
  }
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
