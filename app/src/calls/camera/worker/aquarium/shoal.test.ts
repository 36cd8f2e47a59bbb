import { expect, test } from 'vitest';
import { AquariumShoal, type Fish } from './shoal.ts';

test('now and then a fish swims past, three at the most, and none jumps after a long pause in drawing', () => {
  const shoal = new AquariumShoal(() => 0);
  let now = 0;
  let most = 0;
  function pass(milliseconds: number, step = 100): void {
    for (const end = now + milliseconds; now < end; ) {
      now += step;
      shoal.advance(now);
      most = Math.max(most, shoal.fish.length);
    }
  }

  shoal.advance(now);
  pass(800);
  expect(shoal.fish).toEqual([]);
  pass(100);
  expect(shoal.fish).toMatchObject([{ x: -0.18, direction: 1, y: 0.2, size: 0.045 }]);
  const [first] = shoal.fish;
  pass(60_000, 60_000);
  expect(first?.x).toBeCloseTo(-0.18 + 0.0034);
  pass(60_000);
  expect([most, shoal.fish.includes(first as Fish)]).toEqual([3, false]);
});
