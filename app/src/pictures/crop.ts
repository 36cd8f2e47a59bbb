import { canonicalLogoImage } from '../../../lib/chat/logo-image.ts';
import type { StillImage } from '../../../lib/room/wire/roster-profile.ts';
import { openImage } from './open-image.ts';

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
/** Of the photo that goes along with somebody’s profile. */
const PROFILE_PHOTO = { side: 96, quality: 0.76 };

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

/** As it is kept and sent. Null when nothing small enough comes of it. */
export async function encodeCrop(document: Document, picture: ImageBitmap, crop: Crop): Promise<StillImage | null> {
  for (const side of SIDES) {
    const canvas = cropOf(document, picture, crop, side);
    for (const quality of QUALITIES) {
      const image = await recordOf(canvas, quality);
      if (image) return image;
    }
  }
  return null;
}

/** The middle of somebody’s picture, to go along with their profile. Null when nothing comes of it. */
export async function prepareLogoImage(document: Document, file: Blob): Promise<StillImage | null> {
  const { side, quality } = PROFILE_PHOTO;
  const picture = await openImage(file).catch(() => null);
  if (!picture) return null;
  const canvas = cropOf(document, picture, MIDDLE, side);
  picture.close();
  return recordOf(canvas, quality);
}

function cropOf(document: Document, picture: ImageBitmap, crop: Crop, side: number): HTMLCanvasElement {
  const canvas = document.createElement('canvas');
  canvas.width = side;
  canvas.height = side;
  drawCrop(canvas, picture, crop);
  return canvas;
}

async function recordOf(canvas: HTMLCanvasElement, quality: number): Promise<StillImage | null> {
  const blob = await new Promise<Blob | null>((resolve) => canvas.toBlob(resolve, 'image/webp', quality));
  if (!blob) return null;
  try {
    return canonicalLogoImage(new Uint8Array(await blob.arrayBuffer()), blob.type);
  } catch {
    // too large, so a smaller one is tried
    return null;
  }
}
