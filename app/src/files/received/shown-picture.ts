import type { ImageSize } from '../../../../lib/chat/png-image.ts';
import { imageDimensions } from '../../../../lib/files/image-header.ts';

/** A picture that stands in its message. Whoever holds it revokes the address. */
export type ShownPicture = { readonly address: string; readonly size: ImageSize };

export type DecodePicture = (file: Blob) => Promise<ShownPicture | null>;

/** Decoded, each takes four bytes. */
const MOST_PIXELS = 50_000_000;
const MOST_BYTES = 64 * 1_048_576;

/** Null for what moves, is too large or cannot be decoded: the viewer has a process of its own for that. */
export async function decodePicture(document: Document, file: Blob): Promise<ShownPicture | null> {
  if (file.size > MOST_BYTES) return null;
  const [width, height] = imageDimensions(new Uint8Array(await file.arrayBuffer())) ?? [0, 0];
  if (width * height === 0 || width * height > MOST_PIXELS) return null;
  const address = URL.createObjectURL(file);
  const image = document.createElement('img');
  image.src = address;
  try {
    await image.decode();
    // a photo may lie on its side in the file
    return { address, size: [image.naturalWidth, image.naturalHeight] };
  } catch {
    URL.revokeObjectURL(address);
    return null;
  }
}
