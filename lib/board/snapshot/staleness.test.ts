import { expect, test } from 'vitest';
import { snapshotIsStale } from './staleness.ts';

test.each([
  [604_800, 199, 524_287, false],
  [604_801, 199, 524_287, true],
  [604_800, 200, 524_287, true],
  [604_800, 199, 524_288, true],
  [9_999_999, 0, 0, false],
])('after %d seconds, %d events and %d bytes', (now, events, bytes, isStale) => {
  expect(snapshotIsStale({ now, newestAt: 0, since: { events, bytes } })).toBe(isStale);
});
