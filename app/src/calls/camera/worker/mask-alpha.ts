import { clamp } from '../../../../../lib/clamp.ts';
import type { Mask } from './mask.ts';

/** Below the first a cell is seen through, above the second it hides; between them lies the soft edge. */
const EDGE_FROM = 0.42;
const EDGE_TO = 0.68;

/** Writes the mask as a white picture, through which only the person is seen. Four bytes a cell. */
export function maskAlpha({ width, height, data }: Mask, pixels: Uint8ClampedArray): void {
  const cells = width * height;
  if (pixels.length !== cells * 4) {
    throw new Error(`mask alpha buffer size ${pixels.length} does not match ${cells} pixels`);
  }
  pixels.fill(255);
  for (let cell = 0; cell < cells; cell++) pixels[cell * 4 + 3] = 255 * edge(data[cell] as number);
}

function edge(confidence: number): number {
  const along = clamp((confidence - EDGE_FROM) / (EDGE_TO - EDGE_FROM), 0, 1);
  return along * along * (3 - 2 * along);
}
