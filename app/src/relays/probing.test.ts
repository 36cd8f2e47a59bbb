/*
 * Counts the probes over simulated time for a page that is visible, then hidden, then asleep, and
 * at last stopped. The random share is 0, so the timer runs at exactly 30 seconds.
 */
import { expect, test, vi } from 'vitest';
import { createFakeClock } from '../../../testing/fake-clock.ts';
import { probeRegularly } from './probing.ts';

const MINUTE_MS = 60_000;

test('a hidden page looks for dead connections as well, more seldom, and at once after the computer has slept', async () => {
  const clock = createFakeClock();
  let isVisible = true;
  const probe = vi.fn();
  const stop = probeRegularly({ clock, random: () => 0, isVisible: () => isVisible }, probe);
  await clock.pass(10 * MINUTE_MS);
  expect(probe).toHaveBeenCalledTimes(20);
  isVisible = false;
  await clock.pass(10 * MINUTE_MS);
  // Hidden, ten minutes hold three more, at 3, 6 and 9 minutes.
  expect(probe).toHaveBeenCalledTimes(23);

  await clock.sleep(8 * 60 * MINUTE_MS);
  await clock.pass(MINUTE_MS);
  expect(probe).toHaveBeenCalledTimes(24);
  stop();
  await clock.pass(10 * MINUTE_MS);
  expect(probe).toHaveBeenCalledTimes(24);
});
