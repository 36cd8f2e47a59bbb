import { type Canvas, type CreateCanvas, type ScratchCanvas, type Size, scratchLevels } from '../canvas-probe.ts';

/** Blurs by shrinking, where the engine's own filter does nothing. Gives the picture at its smallest size. */
export function createDownscaler(createCanvas: CreateCanvas) {
  let levels: readonly (ScratchCanvas & Size)[] = [];

  return (source: CanvasImageSource, size: Size, smallest: Size): Canvas => {
    const sizes = levelSizes(size, smallest);
    const isSame = sizes.length === levels.length && sizes.every((each, at) => hasSize(levels[at], each));
    if (!isSame) levels = scratchLevels(createCanvas, sizes);
    return levels.reduce<CanvasImageSource>((last, { ctx, canvas, width, height }) => {
      ctx.reset();
      ctx.imageSmoothingQuality = 'high';
      ctx.drawImage(last, 0, 0, width, height);
      return canvas;
    }, source) as Canvas;
  };
}

const hasSize = (level: Size | undefined, { width, height }: Size) => level?.width === width && level.height === height;

/** By halves, since one large step would leave out most pixels, and so blur nothing. */
function levelSizes({ width, height }: Size, smallest: Size): readonly Size[] {
  const half = (side: number, end: number) => Math.max(end, Math.ceil(side / 2));
  const next = { width: half(width, smallest.width), height: half(height, smallest.height) };
  return hasSize(next, smallest) ? [next] : [next, ...levelSizes(next, smallest)];
}
