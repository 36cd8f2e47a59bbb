import { expect, test } from 'vitest';
import { blurRadius, clampBlurStrength } from './blur-settings.ts';

test('the blur grows with its strength and with the picture', () => {
  expect([Number.NaN, undefined, '0.2', -1, 2, 0.2].map(clampBlurStrength)).toEqual([0.6, 0.6, 0.6, 0, 1, 0.2]);
  const radii = (width: number) => [0, 0.6, 1].map((strength) => blurRadius(strength, width));
  expect([640, 1280, 0, -5].map(radii)).toEqual([
    [5, 15, 22],
    [10, 31, 45],
    [2, 2, 2],
    [2, 2, 2],
  ]);
});
