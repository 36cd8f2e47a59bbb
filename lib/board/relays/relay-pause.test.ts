import { expect, test } from 'vitest';
import { pauseLeft } from './relay-pause.ts';

test.each([
  ['as long as it lasts', 1_000, 16_000],
  ['and no longer', 17_001, 0],
  ['nor when the clock has been set back by a year', -31_536_000_000, 0],
])('a relay that failed is left alone %s', (_when, nowMs, left) => {
  const pauses = [{ relay: 'wss://a.example/', delayMs: 16_000, nextAllowedMs: 17_000 }];
  expect(pauseLeft(pauses, 'wss://a.example/', nowMs)).toBe(left);
  expect(pauseLeft(pauses, 'wss://b.example/', nowMs)).toBe(0);
});
