import { expect, onTestFinished, test, vi } from 'vitest';
import { systemClock } from './clock.ts';

test('waits continue when the time of day is set back, and count the time in which the computer sleeps', () => {
  vi.useFakeTimers({ toFake: ['Date'] });
  onTestFinished(() => void vi.useRealTimers());
  const [hour, begun] = [3_600_000, systemClock.steadyMs()];
  const hoursPassed = () => Math.floor((systemClock.steadyMs() - begun) / hour);
  vi.setSystemTime(begun - 2 * hour);
  expect(hoursPassed()).toBe(0);
  vi.setSystemTime(begun + 8 * hour);
  expect(hoursPassed()).toBe(8);
});
