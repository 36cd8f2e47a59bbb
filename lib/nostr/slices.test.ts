import { expect, test } from 'vitest';
import { createSlices } from './slices.ts';

test('long work leaves time for the page and keeps its order', async () => {
  let now = 0;
  const inSlices = createSlices({ steadyMs: () => now });
  const done: number[] = [];
  const piece = (index: number) => () => {
    now += 1; // as long as a signature check takes
    done.push(index);
  };
  for (let index = 0; index < 50; index++) inSlices(piece(index));
  const atOnce = done.length;
  expect(atOnce).toBeGreaterThan(0);
  expect(atOnce).toBeLessThan(20);

  let last = 0;
  let most = 0;
  while (done.length < 50) {
    await new Promise((resolve) => setImmediate(resolve));
    most = Math.max(most, done.length - last);
    last = done.length;
  }
  expect(most).toBeLessThan(20);
  expect(done).toEqual(Array.from({ length: 50 }, (_, index) => index));
});
