import type { Rect } from '../../../../../../lib/desktop-bridge.ts';
import type { Size } from '../../../camera/canvas-probe.ts';
import type { Crop } from '../../../camera/worker/auto-framer.ts';

/** An area of a picture, in its pixels. */
export const inPixels = ({ x, y, width, height }: Crop, picture: Size): Rect => ({
  x: x * picture.width,
  y: y * picture.height,
  width: width * picture.width,
  height: height * picture.height,
});

/** How large such an area is sent: encoders want even sizes. */
export const sentSize = ({ width, height }: Size): Size => ({ width: even(width), height: even(height) });

const even = (pixels: number): number => Math.max(2, Math.round(pixels / 2) * 2);
