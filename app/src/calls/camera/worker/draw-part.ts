import type { CanvasContext, Size } from '../canvas-probe.ts';
import type { Crop } from './auto-framer.ts';

/** Draws a part of a picture over all of the canvas. */
export function drawPart(ctx: CanvasContext, picture: CanvasImageSource, { width, height }: Size, part: Crop): void {
  const [wide, high] = [width / part.width, height / part.height];
  ctx.drawImage(picture, -part.x * wide, -part.y * high, wide, high);
}
