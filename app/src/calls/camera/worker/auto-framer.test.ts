import { expect, test } from 'vitest';
import { AutoFramer, FULL_FRAME, personBounds } from './auto-framer.ts';

/** 32 × 32 cells. */
function maskOf(isPerson: (x: number, y: number) => boolean) {
  const data = Float32Array.from({ length: 1024 }, (_, cell) => (isPerson(cell % 32, Math.floor(cell / 32)) ? 1 : 0));
  return { width: 32, height: 32, data };
}

test('a person is where nearly all of them is', () => {
  const body = (x: number, y: number) => x >= 8 && x < 24 && y >= 12;
  expect(personBounds(maskOf(body))).toEqual({ x: 0.25, y: 0.375, width: 0.5, height: 0.625 });
  expect(personBounds(maskOf(() => false))).toBeNull();
  expect(personBounds(maskOf((x, y) => x < 4 && y < 4)), 'too small to be one').toBeNull();
});

test('the picture comes closer calmly, stays for small moves, and opens again when the person has left it', () => {
  const framer = new AutoFramer();
  const after = (frames: number, person: Parameters<AutoFramer['next']>[0]) => {
    let crop = FULL_FRAME;
    for (let frame = 0; frame < frames; frame++) crop = framer.next(person);
    return crop;
  };
  const person = { x: 0.5, y: 0.3, width: 0.2, height: 0.7 };
  expect(after(1, person).width).toBeCloseTo(0.9775);
  const close = after(200, person);
  expect(close).toEqual({ x: 0.2875, y: 0.2375, width: 0.625, height: 0.625 });
  expect(after(200, { ...person, x: 0.54 })).toEqual(close);
  expect(after(200, { ...person, x: 0.6 }).x).toBeCloseTo(0.375);
  expect(after(30, null).width).toBe(0.625);
  expect(after(200, null)).toEqual(FULL_FRAME);
});
