import { expect, test } from 'vitest';
import { chooseBlurPath, type DownscaleBlur } from './blur-path.ts';
import { type CreateCanvas, readCanvasPixels, scratchCanvas, scratchLevels } from './canvas-probe.ts';

const createCanvas: CreateCanvas = (width, height) => new OffscreenCanvas(width, height);

/** An engine that takes the filter and draws without it. */
const withoutFilter: CreateCanvas = (width, height) => {
  const canvas = createCanvas(width, height);
  Object.defineProperty(canvas.getContext('2d'), 'filter', { set() {} });
  return canvas;
};

const shrink: DownscaleBlur = (source, target, { width, height }, smallest) => {
  let last = source;
  const sizes = [{ width: 16, height: 16 }, { width: 8, height: 8 }, smallest];
  for (const level of scratchLevels(createCanvas, sizes)) {
    level.ctx.drawImage(last, 0, 0, level.width, level.height);
    last = level.canvas;
  }
  target.drawImage(last, 0, 0, width, height);
};
const copy: DownscaleBlur = (source, target) => target.drawImage(source, 0, 0);

test('takes a way of blurring only when the picture comes out blurred', () => {
  expect(chooseBlurPath(createCanvas, copy)).toBe('filter');
  expect(chooseBlurPath(withoutFilter, shrink)).toBe('downscale');
  expect(chooseBlurPath(withoutFilter, copy)).toBe('solid');
  expect(chooseBlurPath(withoutFilter, () => {})).toBe('solid');
  expect(chooseBlurPath(() => ({}) as OffscreenCanvas, shrink)).toBe('solid');
});

test('canvases that cannot be relied on say so', () => {
  const blind = { width: 8, height: 8, getContext: () => null } as unknown as OffscreenCanvas;
  const stuck = Object.defineProperty({ height: 8 }, 'width', { get: () => 1, set() {} }) as OffscreenCanvas;
  expect(() => scratchCanvas(() => stuck, 8, 8)).toThrow('a scratch canvas did not take its size');
  expect(() => scratchCanvas(() => blind, 8, 8)).toThrow('a scratch canvas has no 2D context');
  const reading = (data: number[]) => ({ getImageData: () => ({ width: 2, height: 1, data }) }) as never;
  expect(readCanvasPixels(reading([1, 2, 3, 4, 5, 6, 7, 8]), 2, 1)).toHaveLength(8);
  expect(() => readCanvasPixels(reading([1]), 2, 1)).toThrow('the readback is not the size that was asked for');
  expect(() => readCanvasPixels({} as never, 2, 1)).toThrow('this context cannot read pixels back');
});
