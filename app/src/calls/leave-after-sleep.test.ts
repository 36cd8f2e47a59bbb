import { expect, test, vi } from 'vitest';
import { createLife } from '../../../lib/flow/life.ts';
import { createFakeClock, type FakeClock, settleQuickly } from '../../../testing/fake-clock.ts';
import { leaveAfterSleep } from './leave-after-sleep.ts';

const MINUTE_MS = 60_000;

/** As on Linux and macOS, where the engine’s own clock rests meanwhile. */
const sleepOnLinux = (clock: FakeClock, minutes: number) => clock.setBack(-minutes * MINUTE_MS);

test.each<[string, (clock: FakeClock) => unknown, number]>([
  ['goes on while a closed laptop is carried into another room', (clock) => sleepOnLinux(clock, 2), 0],
  ['is over for a laptop that is opened again after an hour', (clock) => sleepOnLinux(clock, 60), 1],
  ['is over for a phone whose page was stopped for six minutes', (clock) => clock.sleep(6 * MINUTE_MS), 1],
  ['goes on for as long as the laptop is awake', (clock) => clock.pass(20 * MINUTE_MS), 0],
])('a call %s', async (_what, spend, leaves) => {
  const clock = createFakeClock(undefined, settleQuickly);
  // the laptop’s clock was two hours ahead until it had the right time from the network
  clock.setBack(-120 * MINUTE_MS);
  clock.setBack(120 * MINUTE_MS);
  const life = createLife();
  const leave = vi.fn(() => life.close());
  leaveAfterSleep(life, clock, leave);
  await clock.pass(MINUTE_MS);
  await spend(clock);
  await clock.pass(MINUTE_MS);
  expect(leave).toHaveBeenCalledTimes(leaves);
});
