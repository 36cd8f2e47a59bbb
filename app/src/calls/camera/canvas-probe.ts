/** Small canvases with which the page finds out what the engine can draw. Everything here throws when it cannot be relied on. */

export type Canvas = HTMLCanvasElement | OffscreenCanvas;
export type CanvasContext = CanvasRenderingContext2D | OffscreenCanvasRenderingContext2D;
export type CreateCanvas = (width: number, height: number) => Canvas;
export type Size = { readonly width: number; readonly height: number };
export type ScratchCanvas = { readonly canvas: Canvas; readonly ctx: CanvasContext };

export function scratchCanvas(createCanvas: CreateCanvas, width: number, height: number): ScratchCanvas {
  const canvas = createCanvas(width, height);
  // setting the size also clears a canvas, so it is left alone where it is right
  if (canvas.width !== width) canvas.width = width;
  if (canvas.height !== height) canvas.height = height;
  if (canvas.width !== width || canvas.height !== height) throw new Error('a scratch canvas did not take its size');
  const ctx = canvas.getContext('2d') as CanvasContext | null;
  if (!ctx) throw new Error('a scratch canvas has no 2D context');
  return { canvas, ctx };
}

export const scratchLevels = (createCanvas: CreateCanvas, sizes: readonly Size[]): readonly (ScratchCanvas & Size)[] =>
  sizes.map(({ width, height }) => ({ ...scratchCanvas(createCanvas, width, height), width, height }));

/** Four bytes a pixel, row after row. Engines that guard against fingerprinting may refuse, or give something else. */
export function readCanvasPixels(ctx: CanvasContext, width: number, height: number): Uint8ClampedArray {
  if (typeof ctx.getImageData !== 'function') throw new Error('this context cannot read pixels back');
  const image = ctx.getImageData(0, 0, width, height) as ImageData | null;
  if (image?.width !== width || image.height !== height || image.data.length < width * height * 4) {
    throw new Error('the readback is not the size that was asked for');
  }
  return image.data;
}

/** The largest step in one colour between two pixels side by side or one above the other, from 0 to 255. */
export function neighbourContrast(pixels: ArrayLike<number>, width: number, height: number): number {
  const at = (x: number, y: number, colour: number) => pixels[(y * width + x) * 4 + colour] ?? 0;
  let largest = 0;
  for (let y = 0; y < height; y++) {
    for (let x = 0; x < width; x++) {
      for (let colour = 0; colour < 3; colour++) {
        const own = at(x, y, colour);
        if (x + 1 < width) largest = Math.max(largest, Math.abs(own - at(x + 1, y, colour)));
        if (y + 1 < height) largest = Math.max(largest, Math.abs(own - at(x, y + 1, colour)));
      }
    }
  }
  return largest;
}

/** Gives the same canvas for as long as it has the size. */
export function fittedCanvas(
  createCanvas: CreateCanvas,
  kept: ScratchCanvas | null,
  { width, height }: Size,
): ScratchCanvas {
  const fits = kept?.canvas.width === width && kept.canvas.height === height;
  return fits ? kept : scratchCanvas(createCanvas, width, height);
}
