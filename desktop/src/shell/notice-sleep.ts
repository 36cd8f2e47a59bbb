import { type Clock, every, systemClock } from '../../../lib/flow/clock.ts';
import { logFailure } from '../log-failure.ts';
import type { Off } from './shell.ts';

const BEAT_MS = 10_000;
/** A shorter gap may come from a busy computer. */
const SLEPT_MS = 30_000;

/**
 * For systems that tell only native programs when they fall asleep: the time of day then jumps from one beat to the next. Both is
 * told at waking, one after the other. A clock that the person sets forward looks the same.
 */
export function noticeSleep(sleep: () => Promise<unknown>, wake: () => void, clock: Clock = systemClock): Off {
  let last = clock.nowMs();
  return every(clock, BEAT_MS, () => {
    const missing = clock.nowMs() - last - BEAT_MS;
    last = clock.nowMs();
    if (missing < SLEPT_MS) return;
    sleep()
      .catch((error) => logFailure('After sleep', error))
      .finally(wake);
  });
}
