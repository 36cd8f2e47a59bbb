import { expect, test, vi } from 'vitest';
import { createLife } from '../../../lib/flow/life.ts';
import { createFakeClock, settleQuickly } from '../../../testing/fake-clock.ts';
import { leaveAfterSleep } from './leave-after-sleep.ts';

const MINUTE_MS = 60_000;

test.each([
  ['goes on while a closed laptop is carried into another room', { asleep: 2, awake: 1, leaves: 0 }],
  ['is over for a laptop that is opened again the next morning', { asleep: 9 * 60, awake: 1, leaves: 1 }],
  ['goes on for as long as the laptop is awake', { asleep: 0, awake: 20, leaves: 0 }],
])('a call %s', async (_what, { asleep, awake, leaves }) => {
  const clock = createFakeClock(undefined, settleQuickly);
  const life = createLife();
  const leave = vi.fn(() => life.close());
  leaveAfterSleep(life, clock, leave);
  await clock.pass(MINUTE_MS);
  await clock.sleep(asleep * MINUTE_MS);
  await clock.pass(awake * MINUTE_MS);
  expect(leave).toHaveBeenCalledTimes(leaves);
});
