import {
  type Canvas,
  type CanvasContext,
  type CreateCanvas,
  fittedCanvas,
  type ScratchCanvas,
  type Size,
} from '../../canvas-probe.ts';
import type { Backdrop } from '../background-pipeline.ts';
import { coverFit } from '../cover-fit.ts';
import { drawPlainFish } from './drawn-fish.ts';
import { AquariumShoal, type Fish, LARGEST_FISH, SMALLEST_FISH } from './shoal.ts';

export type AquariumNeeds = {
  readonly createCanvas: CreateCanvas;
  readonly random: () => number;
  /** Null until it has loaded. */
  water(): ImageBitmap | Canvas | null;
  /** While there are none, fish are drawn. */
  sprites(): readonly ImageBitmap[];
};

/** What moves is soft, and shown behind somebody. */
const MOST_WIDTH = 640;
const LEAST_GAP_MS = 28;

/** A picture of the sea, come to life: light moves through it, and fish swim past. */
export function createAquarium({ createCanvas, random, water, sprites }: AquariumNeeds): Backdrop {
  const shoal = new AquariumShoal(random);
  let stage: ScratchCanvas | null = null;
  let ray: Canvas | null = null;
  let drawnAt = Number.NEGATIVE_INFINITY;

  return {
    frame(now, size) {
      const picture = water();
      if (!picture) return null;
      if (stage && now - drawnAt < LEAST_GAP_MS) return stage.canvas;
      drawnAt = now;
      shoal.advance(now);
      const seconds = shoal.elapsedMs / 1000;
      const width = Math.min(MOST_WIDTH, size.width);
      const fitted = { width, height: Math.round((size.height * width) / size.width) };
      const before = stage;
      stage = fittedCanvas(createCanvas, stage, fitted);
      if (!ray || stage !== before) ray = drawRay(createCanvas, fitted);
      const { canvas, ctx } = stage;
      ctx.reset();
      const { dx, dy, dw, dh } = coverFit(picture, fitted);
      ctx.drawImage(picture, dx, dy, dw, dh);
      drawRays(ctx, ray, fitted, seconds);
      drawMotes(ctx, fitted, seconds);
      const kinds = sprites();
      for (const fish of shoal.fish) {
        const kind = kinds[Math.min(kinds.length - 1, Math.floor(fish.variant * kinds.length))];
        drawFish(ctx, fish, kind, fitted, seconds);
      }
      return canvas;
    },
  };
}

/** Where each hangs, how far and how fast it sways, and how bright it is. */
const RAYS = [
  { at: 0.18, sway: 0.05, rate: 0.055, phase: 0, alpha: 0.75 },
  { at: 0.46, sway: 0.04, rate: 0.041, phase: 2.1, alpha: 0.55 },
  { at: 0.78, sway: 0.06, rate: 0.033, phase: 4.3, alpha: 0.65 },
] as const;

/** Brightest above, and lost below and to both sides. */
function drawRay(createCanvas: CreateCanvas, size: Size): Canvas {
  const width = Math.max(8, Math.round(0.22 * size.width));
  const height = Math.max(8, Math.round(1.7 * size.height));
  const { canvas, ctx } = fittedCanvas(createCanvas, null, { width, height });
  const down = ctx.createLinearGradient(0, 0, 0, height);
  down.addColorStop(0, 'rgb(255 255 255 / 32%)');
  down.addColorStop(0.55, 'rgb(190 245 255 / 12%)');
  down.addColorStop(1, 'rgb(190 245 255 / 0%)');
  const across = ctx.createLinearGradient(0, 0, width, 0);
  for (const [at, alpha] of [
    [0, 0],
    [0.5, 1],
    [1, 0],
  ] as const)
    across.addColorStop(at, `rgb(0 0 0 / ${alpha})`);
  ctx.fillStyle = down;
  ctx.fillRect(0, 0, width, height);
  ctx.globalCompositeOperation = 'destination-in';
  ctx.fillStyle = across;
  ctx.fillRect(0, 0, width, height);
  return canvas;
}

function drawRays(ctx: CanvasContext, ray: Canvas, { width, height }: Size, seconds: number): void {
  ctx.save();
  ctx.globalCompositeOperation = 'lighter';
  for (const { at, sway, rate, phase, alpha } of RAYS) {
    ctx.save();
    ctx.translate((at + Math.sin(seconds * rate * 2 * Math.PI + phase) * sway) * width, -0.32 * height);
    ctx.rotate(0.2 + Math.sin(seconds * rate * Math.PI + phase) * 0.03);
    ctx.globalAlpha = alpha * (0.62 + 0.38 * (0.5 + 0.5 * Math.sin(seconds * rate * 3 + phase)));
    ctx.drawImage(ray, -ray.width / 2, 0);
    ctx.restore();
  }
  ctx.restore();
}

const MOTES = 16;
/** Spreads them evenly, without a pattern. */
const GOLDEN = 0.6180339887;

/** Specks that rise slowly, and begin again below. */
function drawMotes(ctx: CanvasContext, { width, height }: Size, seconds: number): void {
  ctx.save();
  ctx.fillStyle = 'rgb(255 255 255 / 50%)';
  for (let mote = 0; mote < MOTES; mote++) {
    const place = mote * GOLDEN;
    const risen = (place + seconds * (0.008 + (mote % 5) * 0.0022)) % 1;
    const x = ((place * 7.3) % 1) + Math.sin(seconds * 0.35 + mote) * 0.012;
    const radius = ((mote % 3 === 0 ? 1.6 : 1) * 1.4 * width) / MOST_WIDTH;
    ctx.globalAlpha = 0.18 + 0.22 * (0.5 + 0.5 * Math.sin(seconds * 0.8 + mote));
    ctx.beginPath();
    ctx.arc(x * width, (1 - risen) * height, radius, 0, 2 * Math.PI);
    ctx.fill();
  }
  ctx.restore();
}

/** Below this share of the sizes there are, a fish is so far away that it is not quite sharp. */
const FAR = 0.45;

function drawFish(
  ctx: CanvasContext,
  fish: Fish,
  sprite: ImageBitmap | undefined,
  { width, height }: Size,
  seconds: number,
): void {
  const { x, y, size, direction, bob, bobRate, phase } = fish;
  const near = (size - SMALLEST_FISH) / (LARGEST_FISH - SMALLEST_FISH);
  const beat = seconds * bobRate + phase;
  const long = size * width;
  ctx.save();
  ctx.globalAlpha = 0.72 + 0.28 * near;
  if (near < FAR) ctx.filter = 'blur(0.6px)';
  ctx.translate(x * width, (y + Math.sin(beat) * bob) * height);
  if (sprite) {
    const high = (long * sprite.height) / sprite.width;
    // their pictures swim to the left
    ctx.scale(-direction, 1);
    ctx.rotate(-Math.cos(beat) * 0.1);
    ctx.drawImage(sprite, -long / 2, -high / 2, long, high);
  } else {
    ctx.scale(direction, 1);
    ctx.rotate(Math.cos(beat) * 0.12);
    drawPlainFish(ctx, fish, long, seconds);
  }
  ctx.restore();
}
