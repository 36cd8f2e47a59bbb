import {
  type CanvasContext,
  type CreateCanvas,
  neighbourContrast,
  readCanvasPixels,
  type Size,
  scratchCanvas,
} from './canvas-probe.ts';

/** By the canvas's own filter, through ever smaller canvases, or not at all: then a plain colour covers the picture. */
export type BlurPath = 'filter' | 'downscale' | 'solid';

/** Draws the source onto the target through canvases that shrink to the smallest size, and so blurs it. */
export type DownscaleBlur = (source: CanvasImageSource, target: CanvasContext, size: Size, smallest: Size) => void;

/**
 * Some engines take a blur filter and draw the sharp picture all the same. What somebody wants hidden would be seen, so both
 * ways are tried out and their pixels looked at.
 */
export function chooseBlurPath(createCanvas: CreateCanvas, downscaleBlur: DownscaleBlur): BlurPath {
  if (works(() => filterBlurs(createCanvas))) return 'filter';
  return works(() => downscaleBlurs(createCanvas, downscaleBlur)) ? 'downscale' : 'solid';
}

function works(probe: () => boolean): boolean {
  try {
    return probe();
  } catch {
    return false;
  }
}

/** Between the two a value is grey. */
const DARKEST_GREY = 40;
const LIGHTEST_GREY = 215;
const isLight = (value: number | undefined): boolean => value !== undefined && value >= LIGHTEST_GREY;

const EDGE: Size = { width: 32, height: 8 };
const EDGE_AT = EDGE.width / 2;
const EDGE_BLUR_PX = 3;
/** Where the blurred edge must be seen, and in how many columns. */
const NEAR_EDGE = [10, 21] as const;
const FEWEST_GREY = 3;

function filterBlurs(createCanvas: CreateCanvas): boolean {
  const { width, height } = EDGE;
  const sharp = scratchCanvas(createCanvas, width, height);
  sharp.ctx.fillStyle = '#000';
  sharp.ctx.fillRect(0, 0, EDGE_AT, height);
  sharp.ctx.fillStyle = '#fff';
  sharp.ctx.fillRect(EDGE_AT, 0, EDGE_AT, height);
  const isDrawn = middleRow(sharp.ctx).every(
    ({ red, alpha }, x) => isLight(alpha) && (x < EDGE_AT ? red <= DARKEST_GREY : isLight(red)),
  );
  if (!isDrawn) return false;

  const blurred = scratchCanvas(createCanvas, width, height);
  blurred.ctx.filter = `blur(${EDGE_BLUR_PX}px)`;
  blurred.ctx.drawImage(sharp.canvas, 0, 0);
  const [from, to] = NEAR_EDGE;
  const nearEdge = middleRow(blurred.ctx).slice(from, to + 1);
  return nearEdge.filter(({ red }) => red > DARKEST_GREY && red < LIGHTEST_GREY).length >= FEWEST_GREY;
}

function middleRow(ctx: CanvasContext): readonly { readonly red: number; readonly alpha: number }[] {
  const { width, height } = EDGE;
  const pixels = readCanvasPixels(ctx, width, height);
  const start = (height / 2) * width * 4;
  return Array.from({ length: width }, (_, x) => ({
    red: pixels[start + x * 4] ?? 0,
    alpha: pixels[start + x * 4 + 3] ?? 0,
  }));
}

const CHECKER: Size = { width: 32, height: 32 };
const SMALLEST: Size = { width: 4, height: 4 };
const MOST_CONTRAST_LEFT = 64;

/** A chequerboard of single pixels has nothing but edges. */
function downscaleBlurs(createCanvas: CreateCanvas, downscaleBlur: DownscaleBlur): boolean {
  const { width, height } = CHECKER;
  const sharp = scratchCanvas(createCanvas, width, height);
  for (let y = 0; y < height; y++) {
    for (let x = 0; x < width; x++) {
      sharp.ctx.fillStyle = (x + y) % 2 === 0 ? '#000' : '#fff';
      sharp.ctx.fillRect(x, y, 1, 1);
    }
  }
  if (!isLight(neighbourContrast(readCanvasPixels(sharp.ctx, width, height), width, height))) return false;

  const blurred = scratchCanvas(createCanvas, width, height);
  downscaleBlur(sharp.canvas, blurred.ctx, CHECKER, SMALLEST);
  const pixels = readCanvasPixels(blurred.ctx, width, height);
  const isOpaque = pixels.every((value, index) => index % 4 !== 3 || isLight(value));
  return isOpaque && neighbourContrast(pixels, width, height) <= MOST_CONTRAST_LEFT;
}
