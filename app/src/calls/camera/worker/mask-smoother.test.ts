import { expect, test } from 'vitest';
import { maskAlpha } from './mask-alpha.ts';
import { MaskSmoother } from './mask-smoother.ts';

const mask = (width: number, data: readonly number[]) => ({
  width,
  height: data.length / width,
  data: Float32Array.from(data),
});
const rounded = (data: Iterable<number>) => Array.from(data, (value) => Math.round(value * 10_000) / 10_000);

test('what hardly changes follows slowly, and what moves is taken at once', () => {
  const smoother = new MaskSmoother({ fillsHoles: false });
  const push = (data: readonly number[], width = 2) => rounded(smoother.push(mask(width, data)).data);
  expect(push([0, 0.5, 1, 0.8])).toEqual([0, 0.5, 1, 0.8]);
  expect(push([0.2, 0.5, 0.5, 0.7])).toEqual([0.134, 0.5, 0.5, 0.7495]);
  expect(push([0.2, 0.3], 1), 'of another size').toEqual([0.2, 0.3]);
  smoother.reset();
  expect(push([0.9, 0.9], 1)).toEqual([0.9, 0.9]);
});

/** Of 10 × 10 cells, drawn as rows: `#` is the person. */
function drawn(rows: readonly string[]) {
  const filled = new MaskSmoother().push(
    mask(
      10,
      [...rows.join('')].map((cell) => (cell === '#' ? 1 : 0)),
    ),
  );
  return rows.map((_, row) =>
    [...filled.data.subarray(row * 10, row * 10 + 10)].map((cell) => (cell > 0.5 ? '#' : '.')).join(''),
  );
}

test('small holes in a person are closed, larger ones and the room around them stay', () => {
  const [full, open] = ['##########', '..........'];
  const hole = (size: number) => [
    full,
    `#${'.'.repeat(size - 6)}${'#'.repeat(15 - size)}`,
    '#......###',
    ...Array(7).fill(full),
  ];
  expect(drawn(hole(12))).toEqual(Array(10).fill(full));
  expect(drawn(hole(13))).toEqual(hole(13));
  const besideRoom = [open, '.########.', '.#..####..', '.########.', ...Array(6).fill(open)];
  expect(drawn(besideRoom)).toEqual(besideRoom.with(2, '.#######..'));
  expect(drawn(Array(10).fill(open))).toEqual(Array(10).fill(open));
});

test('a mask becomes a picture through which only the person is seen', () => {
  const pixels = new Uint8ClampedArray(16);
  maskAlpha(mask(2, [0.42, 0.55, 0.68, 1]), pixels);
  expect([...pixels]).toEqual([255, 255, 255, 0, 255, 255, 255, 128, 255, 255, 255, 255, 255, 255, 255, 255]);
  expect(() => maskAlpha(mask(2, [0, 0, 0, 0]), new Uint8ClampedArray(12))).toThrow(
    'mask alpha buffer size 12 does not match 4 pixels',
  );
});
