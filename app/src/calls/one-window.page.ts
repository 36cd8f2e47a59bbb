/*
 * Checks with the browser's real locks that a later window takes a call over, and that only the
 * earlier one is told.
 */
import { expect, test, vi } from 'vitest';
import { holdCall } from './one-window.ts';

test('of two windows on one call, the one that came last stays', async () => {
  const taken = vi.fn();
  const [first, second] = [() => taken('first'), () => taken('second')];
  holdCall(navigator.locks, 'device', first);
  holdCall(navigator.locks, 'other device', second)();
  const leave = holdCall(navigator.locks, 'device', second);
  await expect.poll(() => taken.mock.calls).toEqual([['first']]);
  leave();
  // Joining again right after leaving must not count as a takeover.
  holdCall(navigator.locks, 'device', second)();
  await expect.poll(async () => (await navigator.locks.query()).held).toEqual([]);
  expect(taken).toHaveBeenCalledOnce();
});
