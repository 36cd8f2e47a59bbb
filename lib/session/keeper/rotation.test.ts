/*
 * Pins the moment at which a key falls due, to the second, and the cases in which it does not.
 */
import { expect, test } from 'vitest';
import { epochRotationDue } from './rotation.ts';

const WEEK = 604_800;
const since = 1_767_225_600;
const id = 'b0401b230fb4e9b641f8f9b8682508685416425193659602565021fa98cb33bb';

test('a key is due for a change some hours after its period, depending on its id, if another member has written under it', () => {
  const isDue = (now: number, heardAt = since + 1, period = WEEK) =>
    epochRotationDue({ id, since, heardAt }, period, now);
  // The 7730 seconds, a little over two hours, are the delay that jitterOf derives from this id.
  const due = since + WEEK + 7730;
  expect([isDue(due - 1), isDue(due)]).toEqual([false, true]);
  // No period, a message no newer than the key, and a period of 0.
  expect([isDue(due, 0), isDue(due, since), isDue(due, since + 1, 0)]).toEqual([false, false, false]);
  expect(epochRotationDue({ id: id.toUpperCase(), since, heardAt: due }, WEEK, due)).toBe(true);
});
