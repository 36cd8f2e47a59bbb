import { type CreateCanvas, fittedCanvas, type ScratchCanvas } from '../canvas-probe.ts';

/**
 * Gives a frame of a camera or a screen as a canvas to draw from. On computers without a graphics card, the engine keeps frames
 * that are drawn directly: up to half a gigabyte, until the page closes.
 */
export function createFrameCopy(createCanvas: CreateCanvas) {
  let kept: ScratchCanvas | null = null;
  let pixels: ImageData | null = null;

  return async (frame: VideoFrame): Promise<CanvasImageSource> => {
    const { width, height } = frame.visibleRect ?? { width: frame.displayWidth, height: frame.displayHeight };
    if (pixels?.width !== width || pixels.height !== height) pixels = new ImageData(width, height);
    try {
      await frame.copyTo(pixels.data, { format: 'RGBA' });
    } catch {
      return frame; // an engine that cannot convert the pixels can still draw them
    }
    kept = fittedCanvas(createCanvas, kept, { width, height });
    kept.ctx.putImageData(pixels, 0, 0);
    return kept.canvas;
  };
}
