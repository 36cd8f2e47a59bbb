import { imageDimensions } from '../../../lib/files/image-header.ts';

const MOST_BYTES = 8 * 1024 * 1024;
const LONGEST_SIDE = 8192;
const MOST_PIXELS = 16 * 1024 * 1024;

const NOT_OPENED = 'This image could not be opened.';

/** Decodes a picture that somebody chose, once it is known to be neither too large nor something else. Throws the sentence to show. */
export async function openImage(file: Blob): Promise<ImageBitmap> {
  if (file.size === 0 || file.size > MOST_BYTES) throw new Error('Choose an image up to 8 MB.');
  checkSize(imageDimensions(new Uint8Array(await file.arrayBuffer())));
  const picture = await createImageBitmap(file).catch((error) => {
    console.warn('An image could not be decoded:', error);
    throw new Error(NOT_OPENED);
  });
  // its header may have said something else
  checkSize([picture.width, picture.height]);
  return picture;
}

export function checkSize(size: readonly [width: number, height: number] | null): void {
  if (!size) throw new Error('Choose a valid PNG, JPG or still WebP image.');
  const [width, height] = size;
  if (width < 1 || height < 1 || Math.max(width, height) > LONGEST_SIDE || width * height > MOST_PIXELS) {
    throw new Error('Choose an image up to 16 megapixels and 8,192 pixels per side.');
  }
}
