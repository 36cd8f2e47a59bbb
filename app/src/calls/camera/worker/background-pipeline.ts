import { type BlurPath, chooseBlurPath } from '../blur-path.ts';
import { BLUR_FALLBACK_FILL, BLUR_OVERSCAN, blurRadius, MASK_EROSION_PX } from '../blur-settings.ts';
import type { CameraPath } from '../camera-orders.ts';
import {
  type Canvas,
  type CanvasContext,
  type CreateCanvas,
  fittedCanvas,
  type ScratchCanvas,
  type Size,
} from '../canvas-probe.ts';
import type { Crop } from './auto-framer.ts';
import { coverFit } from './cover-fit.ts';
import { createDownscaler } from './downscale-blur.ts';
import { drawPart } from './draw-part.ts';
import type { Mask } from './mask.ts';
import { maskAlpha } from './mask-alpha.ts';

/** What may stand behind the person. Null while there is no picture yet. */
export type Backdrop = { frame(now: number, size: Size): Canvas | ImageBitmap | null };

/** Of the mask, only this part is on the canvas. */
export type PersonInFrame = { readonly mask: Mask; readonly crop: Crop };

const cameraPath = (hasMask: boolean, hasBackdrop: boolean): CameraPath => {
  if (hasMask) return 'composite';
  return hasBackdrop ? 'cover' : 'blur-all';
};

const STRONGEST = 1;
/** Where a picture that is blurred as a whole is shrunk, so much is left of each side at most. */
const MOST_CELLS_OF_ALL = 12;
/** In pixels, a blur of this radius leaves nothing that a smaller picture could not show. It costs a tenth there. */
const SMALL_RADIUS = 2.5;

/** Hides the room behind the person. Whatever fails, the room is not seen. */
export class BackgroundBlurPipeline {
  readonly #createCanvas: CreateCanvas;
  readonly #downscale;
  #blurPath: BlurPath | null = null;
  #blurred: ScratchCanvas | null = null;
  #mask: ScratchCanvas | null = null;
  #pixels: ImageData | null = null;
  #hasFailed = false;
  strength = 0;
  /** Without one the room is blurred. */
  backdrop: Backdrop | null = null;

  constructor(createCanvas: CreateCanvas) {
    this.#createCanvas = createCanvas;
    this.#downscale = createDownscaler(createCanvas);
  }

  /** How this engine blurs. It takes a moment to find out, at the first need. */
  get blurPath(): BlurPath {
    this.#blurPath ??= chooseBlurPath(this.#createCanvas, (source, target, size, smallest) =>
      target.drawImage(this.#downscale(source, size, smallest), 0, 0, size.width, size.height),
    );
    return this.#blurPath;
  }

  /** On the canvas stands the frame, and afterwards what others may see of it. */
  render({ canvas, ctx }: ScratchCanvas, person: PersonInFrame | null, now: number): CameraPath {
    const { width, height } = canvas;
    try {
      const backdrop = this.backdrop?.frame(now, { width, height });
      const blurred = backdrop ? null : this.#blur(canvas, person ? this.strength : null);
      if (person) {
        ctx.globalCompositeOperation = 'destination-in';
        drawPart(ctx, this.#outline(person.mask), { width, height }, person.crop);
        ctx.globalCompositeOperation = 'destination-over';
      } else ctx.reset();

      if (backdrop) {
        const { dx, dy, dw, dh } = coverFit(backdrop, { width, height });
        ctx.drawImage(backdrop, dx, dy, dw, dh);
      } else if (blurred) ctx.drawImage(blurred, 0, 0, width, height);
      else fillPlain(ctx, { width, height });
      return cameraPath(person !== null, Boolean(backdrop));
    } catch (error) {
      // once is enough: the next frame fails in the same way
      if (!this.#hasFailed) console.warn('The camera picture could not be drawn:', error);
      this.#hasFailed = true;
      ctx.reset();
      fillPlain(ctx, { width, height });
      return 'blur-all';
    }
  }

  /** A small picture, to be drawn large. Null where the engine cannot blur. Without a strength it hides the person too. */
  #blur(frame: Canvas, strength: number | null): Canvas | null {
    const { width, height } = frame;
    const radius = blurRadius(strength ?? STRONGEST, width);
    if (this.blurPath === 'solid') return null;
    if (this.blurPath === 'downscale') {
      const most = strength === null ? MOST_CELLS_OF_ALL : Number.POSITIVE_INFINITY;
      const cells = (side: number) => Math.min(most, Math.ceil(side / radius));
      return this.#downscale(frame, { width, height }, { width: cells(width), height: cells(height) });
    }
    const shrunk = Math.max(1, radius / SMALL_RADIUS);
    const size = { width: Math.ceil(width / shrunk), height: Math.ceil(height / shrunk) };
    this.#blurred = fittedCanvas(this.#createCanvas, this.#blurred, size);
    const { canvas, ctx } = this.#blurred;
    const beyond = (BLUR_OVERSCAN * radius) / shrunk;
    ctx.reset();
    ctx.imageSmoothingQuality = 'medium';
    ctx.filter = `blur(${radius / shrunk}px)`;
    ctx.drawImage(frame, -beyond, -beyond, size.width + 2 * beyond, size.height + 2 * beyond);
    return canvas;
  }

  /** The mask as a picture, taken in a little on all sides. */
  #outline(mask: Mask): Canvas {
    this.#mask = fittedCanvas(this.#createCanvas, this.#mask, mask);
    const { canvas, ctx } = this.#mask;
    if (this.#pixels?.width !== mask.width || this.#pixels.height !== mask.height) {
      this.#pixels = new ImageData(mask.width, mask.height);
    }
    maskAlpha(mask, this.#pixels.data);
    ctx.reset();
    ctx.putImageData(this.#pixels, 0, 0);
    ctx.globalCompositeOperation = 'destination-in';
    for (const by of [-MASK_EROSION_PX, MASK_EROSION_PX]) ctx.drawImage(canvas, by, 0);
    for (const by of [-MASK_EROSION_PX, MASK_EROSION_PX]) ctx.drawImage(canvas, 0, by);
    return canvas;
  }
}

function fillPlain(ctx: CanvasContext, { width, height }: Size): void {
  ctx.fillStyle = BLUR_FALLBACK_FILL;
  ctx.fillRect(0, 0, width, height);
}
