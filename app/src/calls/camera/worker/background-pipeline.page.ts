import { expect, test } from 'vitest';
import { expectWarning } from '../../../../../testing/expect-warning.ts';
import { type CreateCanvas, readCanvasPixels, scratchCanvas } from '../canvas-probe.ts';
import { FULL_FRAME } from './auto-framer.ts';
import { BackgroundBlurPipeline } from './background-pipeline.ts';

const createCanvas: CreateCanvas = (width, height) => new OffscreenCanvas(width, height);
/** An engine that takes the filter and draws without it. */
const withoutFilter: CreateCanvas = (width, height) => {
  const canvas = createCanvas(width, height);
  Object.defineProperty(canvas.getContext('2d'), 'filter', { set() {} });
  return canvas;
};
const blind: CreateCanvas = (width, height) => {
  const canvas = createCanvas(width, height);
  Object.defineProperty(canvas.getContext('2d'), 'getImageData', { value: null });
  return canvas;
};

/** On the left the person, red. On the right the room: white with a green line. */
function frame() {
  const stage = scratchCanvas(createCanvas, 64, 32);
  const { ctx } = stage;
  for (const [colour, x, width] of [
    ['#f00', 0, 32],
    ['#fff', 32, 32],
    ['#0f0', 52, 2],
  ] as const) {
    ctx.fillStyle = colour;
    ctx.fillRect(x, 0, width, 32);
  }
  return stage;
}
const person = {
  crop: FULL_FRAME,
  mask: { width: 64, height: 32, data: Float32Array.from({ length: 2048 }, (_, cell) => (cell % 64 < 32 ? 1 : 0)) },
};
const backdrop = scratchCanvas(createCanvas, 4, 4);
backdrop.ctx.fillStyle = '#00f';
backdrop.ctx.fillRect(0, 0, 4, 4);

function seen(pipeline: BackgroundBlurPipeline, found: typeof person | null) {
  const stage = frame();
  const path = pipeline.render(stage, found, 0);
  const pixels = readCanvasPixels(stage.ctx, 64, 32);
  const at = (x: number) => [...pixels.subarray((16 * 64 + x) * 4, (16 * 64 + x) * 4 + 4)];
  const isRoomSeen = (at(52)[1] as number) - (at(52)[0] as number) > 200;
  return { path, left: at(8), right: at(52), isRoomSeen };
}

test('the person stays, and what is behind them is blurred, replaced or covered, whatever fails', () => {
  expectWarning('The camera picture could not be drawn');
  const pipeline = new BackgroundBlurPipeline(createCanvas);
  const red = [255, 0, 0, 255];
  const blue = [0, 0, 255, 255];
  const plain = [16, 24, 32, 255];
  expect(seen(pipeline, person)).toMatchObject({ path: 'composite', left: red, isRoomSeen: false });
  expect(seen(pipeline, null)).toMatchObject({ path: 'blur-all', isRoomSeen: false });

  pipeline.backdrop = { frame: () => null };
  expect(seen(pipeline, null), 'before the backdrop has loaded').toMatchObject({ path: 'blur-all', isRoomSeen: false });
  pipeline.backdrop = { frame: () => backdrop.canvas };
  expect(seen(pipeline, person)).toMatchObject({ path: 'composite', left: red, right: blue });
  expect(seen(pipeline, null)).toMatchObject({ path: 'cover', left: blue, right: blue });
  pipeline.backdrop = {
    frame: () => {
      throw new Error('Broken.');
    },
  };
  expect(seen(pipeline, person)).toMatchObject({ path: 'blur-all', left: plain, right: plain });

  const shrinking = new BackgroundBlurPipeline(withoutFilter);
  expect([shrinking.blurPath, seen(shrinking, person).isRoomSeen, seen(shrinking, null).isRoomSeen]).toEqual([
    'downscale',
    false,
    false,
  ]);
  const solid = new BackgroundBlurPipeline(blind);
  expect([solid.blurPath, seen(solid, null).left, seen(solid, person).right]).toEqual(['solid', plain, plain]);
});
