import { canonicalLogoImage } from '../../../lib/chat/logo-image.ts';
import type { StillImage } from '../../../lib/room/wire/roster-profile.ts';

/** A square of a picture. */
export type Crop = {
  /** From 1. */
  readonly zoom: number;
  /** Where it lies in the room that the zoom leaves, from 0 to 100. */
  readonly across: number;
  readonly down: number;
};

export const MIDDLE: Crop = { zoom: 1, across: 50, down: 50 };

/** The largest that fits is taken. */
const SIDES = [256, 192, 128, 96];
const QUALITIES = [0.88, 0.7];
const TOO_LARGE = 'This crop could not fit the logo limit. Choose a simpler image.';

export function squareOf({ width, height }: Pick<ImageBitmap, 'width' | 'height'>, { zoom, across, down }: Crop) {
  const side = Math.min(width, height) / zoom;
  return { left: ((width - side) * across) / 100, top: ((height - side) * down) / 100, side };
}

/** Over the whole of the canvas. */
export function drawCrop(canvas: HTMLCanvasElement, picture: ImageBitmap, crop: Crop): void {
  const { left, top, side } = squareOf(picture, crop);
  const context = canvas.getContext('2d');
  context?.clearRect(0, 0, canvas.width, canvas.height);
  context?.drawImage(picture, left, top, side, side, 0, 0, canvas.width, canvas.height);
}

/** As rooms get it. Throws the sentence to show. */
export async function encodeCrop(document: Document, picture: ImageBitmap, crop: Crop): Promise<StillImage> {
  const canvas = document.createElement('canvas');
  for (const side of SIDES) {
    canvas.width = side;
    canvas.height = side;
    drawCrop(canvas, picture, crop);
    for (const quality of QUALITIES) {
      const blob = await new Promise<Blob | null>((resolve) => canvas.toBlob(resolve, 'image/webp', quality));
      const image = blob && (await recordOf(blob));
      if (image) return image;
    }
  }
  throw new Error(TOO_LARGE);
}

async function recordOf(blob: Blob): Promise<StillImage | null> {
  try {
    return canonicalLogoImage(new Uint8Array(await blob.arrayBuffer()), blob.type);
  } catch {
    // too large, so a smaller one is tried
    return null;
  }
}
