import { expect, test } from 'vitest';
import { createRingDecider } from './ring-decider.ts';

test('each call rings once, and none right after another one', () => {
  const decider = createRingDecider();
  const updates = [
    ['a', false, 0],
    ['a', false, 3000],
    ['a', true, 5000],
    ['a', false, 6000],
    ['b', false, 64_999],
    ['c', false, 65_000],
    [null, false, 66_000],
    [null, false, 67_000],
  ] as const;
  expect(updates.map(([call, busy, now]) => decider.update(call, busy, now))).toEqual([
    'ring',
    null,
    'stop',
    null,
    'quiet',
    'ring',
    'stop',
    null,
  ]);
});
