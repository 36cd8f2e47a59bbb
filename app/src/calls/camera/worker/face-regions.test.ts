import { expect, test } from 'vitest';
import { expandFaceRegions } from './face-regions.ts';

test('a face is covered with its hair and neck, and without a sound one all is', () => {
  const frame = { width: 640, height: 480 };
  const face = { x: 100, y: 100, width: 100, height: 100 };
  expect(expandFaceRegions([face, { ...face, x: 600, y: 0 }], frame)).toEqual([
    { x: 60, y: 50, width: 180, height: 185 },
    { x: 560, y: 0, width: 80, height: 135 },
  ]);
  for (const wrong of [{ x: Number.NaN }, { width: 0 }, { x: 640 }, { y: -100 }]) {
    expect(expandFaceRegions([face, { ...face, ...wrong }], frame)).toBeNull();
  }
  expect([expandFaceRegions([], frame), expandFaceRegions([face], { width: 0, height: 480 })]).toEqual([null, null]);
});
