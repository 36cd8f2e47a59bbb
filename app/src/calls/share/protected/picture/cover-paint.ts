import type { Rect } from '../../../../../../lib/desktop-bridge.ts';
import type { Size } from '../../../camera/canvas-probe.ts';
import { type Crop, FULL_FRAME } from '../../../camera/worker/auto-framer.ts';
import { drawPart } from '../../../camera/worker/draw-part.ts';
import type { Plan } from './plan.ts';

/** How one frame is to be seen. */
export type Picture = {
  readonly plan: Plan;
  /** The size in pixels. Null: as large as before. */
  readonly size: Size | null;
  /** The part of the frame that is shown. */
  readonly part: Crop;
};

export const covered = (plan: Plan): Picture => ({ plan, size: null, part: FULL_FRAME });

const GROUND = '#101114';
const STRIPES = '#1f2a36';
const TILE = 24;

const hatches = new WeakMap<CanvasRenderingContext2D, CanvasPattern | null>();

export const sizeOf = ({ displayWidth: width, displayHeight: height }: VideoFrame): Size => ({ width, height });

/** A canvas through which nothing shows. */
export const openCanvas = (canvas: HTMLCanvasElement): CanvasRenderingContext2D => {
  const ctx = canvas.getContext('2d', { alpha: false });
  if (!ctx) throw new Error('This browser cannot protect the shared picture.');
  return ctx;
};

/** Paints a frame with its covers. What is covered never gets onto the canvas, or is gone before other members see it. */
export function paintPicture(ctx: CanvasRenderingContext2D, frame: CanvasImageSource | null, picture: Picture): void {
  const { plan, part } = picture;
  const { canvas } = ctx;
  const { width, height } = picture.size ?? canvas;
  if (canvas.width !== width || canvas.height !== height) Object.assign(canvas, { width, height });
  if (!frame || plan.mode === 'cover') cover(ctx, { x: 0, y: 0, width, height });
  else {
    drawPart(ctx, frame, { width, height }, part);
    if (plan.mode === 'boxes') for (const rect of plan.rects) cover(ctx, rect);
  }
}

function cover(ctx: CanvasRenderingContext2D, { x, y, width, height }: Rect): void {
  // also under the stripes, which may fail to come
  for (const paint of [GROUND, hatch(ctx)]) {
    if (!paint) continue;
    ctx.fillStyle = paint;
    ctx.fillRect(x, y, width, height);
  }
}

function hatch(ctx: CanvasRenderingContext2D): CanvasPattern | null {
  const known = hatches.get(ctx);
  if (known !== undefined) return known;
  const tile = new OffscreenCanvas(TILE, TILE);
  const pen = tile.getContext('2d');
  if (pen) {
    Object.assign(pen, { fillStyle: GROUND, strokeStyle: STRIPES, lineWidth: TILE / 6, lineCap: 'square' });
    pen.fillRect(0, 0, TILE, TILE);
    pen.beginPath();
    for (const x of [-TILE, 0, TILE]) {
      pen.moveTo(x, TILE);
      pen.lineTo(x + TILE, 0);
    }
    pen.stroke();
  }
  const pattern = pen && ctx.createPattern(tile, 'repeat');
  hatches.set(ctx, pattern);
  return pattern;
}
