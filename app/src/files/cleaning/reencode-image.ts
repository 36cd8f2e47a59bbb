import { refusal } from './refusals.ts';

const MOST_PIXELS = 40_000_000;
const LONGEST_SIDE = 16_384;
const JPEG_QUALITY = 0.96;

/** Draws the picture anew, upright. Nothing but its colours can come through. */
export async function reencodeImage(picture: Blob, type: 'image/jpeg' | 'image/png'): Promise<Blob> {
  const address = URL.createObjectURL(picture);
  // the engine decodes some kinds (drawings in SVG) only through an image element
  const image = new Image();
  try {
    // the size is known before anything is decoded: a small file can hold a huge picture
    await new Promise((settled) => {
      image.onload = settled;
      image.onerror = settled;
      image.src = address;
    });
    const { naturalWidth: width, naturalHeight: height } = image;
    if (width * height > MOST_PIXELS || Math.max(width, height) > LONGEST_SIDE) throw refusal();
    await image.decode();
    if (!width || !height) throw refusal();
    return await encode(image, width, height, type);
  } catch {
    throw refusal();
  } finally {
    image.src = '';
    URL.revokeObjectURL(address);
  }
}

async function encode(image: HTMLImageElement, width: number, height: number, type: string): Promise<Blob> {
  const canvas = new OffscreenCanvas(width, height);
  const context = canvas.getContext('2d');
  if (!context) throw refusal();
  context.drawImage(image, 0, 0, width, height);
  const encoded = await canvas.convertToBlob({ type, quality: JPEG_QUALITY });
  // an engine that cannot write the kind writes PNG without a word
  if (encoded.type !== type) throw refusal();
  return encoded;
}
