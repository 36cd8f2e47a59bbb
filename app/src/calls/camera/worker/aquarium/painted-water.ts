import type { Canvas, CanvasContext, CreateCanvas } from '../../canvas-probe.ts';
import { scratchCanvas } from '../../canvas-probe.ts';

/** As large as the aquarium is ever drawn. */
const WIDTH = 640;
const HEIGHT = 360;

/** Where each stands and how large it is, as shares of the width, but for `y`. */
const ROCKS = [
  { x: 0.08, y: 0.86, radius: 0.1 },
  { x: 0.2, y: 0.9, radius: 0.07 },
  { x: 0.78, y: 0.88, radius: 0.11 },
  { x: 0.92, y: 0.92, radius: 0.08 },
  { x: 0.46, y: 0.93, radius: 0.06 },
] as const;

/** Each rock is three of these: how far to the side, how large, and its colour. */
const BOULDERS = [
  [-0.5, 0.7, 'rgb(38 76 118 / 60%)'],
  [0.45, 0.6, 'rgb(92 70 128 / 50%)'],
  [0, 1, 'rgb(96 78 66 / 55%)'],
] as const;

type Stops = readonly (readonly [at: number, colour: string])[];

/** The bottom of a warm sea, for when its photo cannot be loaded. */
export function paintWater(createCanvas: CreateCanvas): Canvas {
  const { canvas, ctx } = scratchCanvas(createCanvas, WIDTH, HEIGHT);
  const down = (from: number, stops: Stops) => filled(ctx.createLinearGradient(0, from * HEIGHT, 0, HEIGHT), stops);
  const around = (x: number, y: number, radius: number, stops: Stops) =>
    filled(ctx.createRadialGradient(x * WIDTH, y * HEIGHT, 0, x * WIDTH, y * HEIGHT, radius), stops);
  const cover = (fill: CanvasGradient) => {
    ctx.fillStyle = fill;
    ctx.fillRect(0, 0, WIDTH, HEIGHT);
  };

  cover(
    down(0, [
      [0, '#5fe3f0'],
      [0.28, '#19b0da'],
      [0.62, '#0d6fae'],
      [1, '#0a4a7d'],
    ]),
  );
  cover(
    around(0.72, -0.12, 0.95 * HEIGHT, [
      [0, 'rgb(255 255 255 / 55%)'],
      [0.45, 'rgb(190 245 255 / 18%)'],
      [1, 'rgb(190 245 255 / 0%)'],
    ]),
  );
  cover(
    down(0.55, [
      [0, 'rgb(6 38 74 / 0%)'],
      [1, 'rgb(6 38 74 / 55%)'],
    ]),
  );
  drawSand(
    ctx,
    down(0.8, [
      [0, 'rgb(234 217 178 / 35%)'],
      [1, '#ead9b2'],
    ]),
  );
  for (const rock of ROCKS) drawRock(ctx, rock);
  cover(
    around(0.5, 0.5, 0.78 * WIDTH, [
      [0.4, 'rgb(2 20 40 / 0%)'],
      [1, 'rgb(2 20 40 / 42%)'],
    ]),
  );
  return canvas;
}

function filled(gradient: CanvasGradient, stops: Stops): CanvasGradient {
  for (const [at, colour] of stops) gradient.addColorStop(at, colour);
  return gradient;
}

function drawSand(ctx: CanvasContext, sand: CanvasGradient): void {
  ctx.fillStyle = sand;
  ctx.beginPath();
  ctx.moveTo(0, 0.84 * HEIGHT);
  ctx.bezierCurveTo(0.3 * WIDTH, 0.78 * HEIGHT, 0.6 * WIDTH, 0.88 * HEIGHT, WIDTH, 0.81 * HEIGHT);
  ctx.lineTo(WIDTH, HEIGHT);
  ctx.lineTo(0, HEIGHT);
  ctx.fill();
}

function drawRock(ctx: CanvasContext, { x, y, radius }: (typeof ROCKS)[number]): void {
  for (const [aside, size, colour] of BOULDERS) {
    const wide = radius * size * WIDTH;
    ctx.fillStyle = colour;
    ctx.beginPath();
    ctx.ellipse((x + aside * radius) * WIDTH, y * HEIGHT, wide, 0.6 * wide, 0, 0, 2 * Math.PI);
    ctx.fill();
  }
}
