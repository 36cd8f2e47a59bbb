import { readCanvasPixels, type Size } from '../../../camera/canvas-probe.ts';
import { sizeOf } from './cover-paint.ts';

/** Tells while the whole screen is changing, as when somebody goes to another desktop: what lay below a box moves then. */
export type ScreenChangeCheck = {
  check(frame: VideoFrame, drawn: CanvasImageSource, now: number): boolean;
  /** There was nothing to cover meanwhile. */
  reset(): void;
};

/** A small copy of a frame, one byte a pixel. */
export type Sketch = Size & { readonly luma: Uint8Array };

const SKETCH = { width: 48, height: 27 };
const CHANGED = 16;
const MOST_CHANGED = 0.4;
const HOLD_MS = 1500;

/** Decides by one sketch after the other. */
export class FrameJump {
  #before: Sketch | null = null;
  #until = Number.NEGATIVE_INFINITY;

  next(sketch: Sketch, now: number): boolean {
    if (this.#before && changedShare(this.#before, sketch) >= MOST_CHANGED) this.#until = now + HOLD_MS;
    this.#before = sketch;
    return now < this.#until;
  }

  /** What has begun to move goes on moving. */
  reset(): void {
    this.#before = null;
  }
}

/** All of it when the frames have different sizes: then the display has changed. */
function changedShare(before: Sketch, after: Sketch): number {
  if (before.width !== after.width || before.height !== after.height) return 1;
  const changed = after.luma.filter((luma, index) => Math.abs(luma - (before.luma[index] as number)) >= CHANGED);
  return changed.length / after.luma.length;
}

export function createScreenChangeCheck(): ScreenChangeCheck {
  const jump = new FrameJump();
  const { width, height } = SKETCH;
  const ctx = new OffscreenCanvas(width, height).getContext('2d', { willReadFrequently: true });
  let latest: { readonly frame: VideoFrame; readonly sketch: Sketch } | null = null;

  function sketch(frame: VideoFrame, drawn: CanvasImageSource): Sketch {
    if (!ctx) throw new Error('there is no 2D context');
    ctx.drawImage(drawn, 0, 0, width, height);
    const pixels = readCanvasPixels(ctx, width, height);
    const luma = new Uint8Array(width * height);
    for (let pixel = 0; pixel < luma.length; pixel++) {
      const at = 4 * pixel;
      const [red = 0, green = 0, blue = 0] = [pixels[at], pixels[at + 1], pixels[at + 2]];
      luma[pixel] = (red * 299 + green * 587 + blue * 114) / 1000;
    }
    return { ...sizeOf(frame), luma };
  }

  return {
    check(frame, drawn, now) {
      try {
        if (latest?.frame !== frame) latest = { frame, sketch: sketch(frame, drawn) };
        return jump.next(latest.sketch, now);
      } catch {
        return true; // what cannot be seen may be changing
      }
    },
    reset: () => jump.reset(),
  };
}
