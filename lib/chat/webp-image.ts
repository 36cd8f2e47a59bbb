import { concatBytes, utf8 } from '../crypto/bytes.ts';
import type { ImageSize } from './png-image.ts';

type Chunk = { readonly type: string; readonly data: Uint8Array };

const HEADER_BYTES = 12;
const KEPT = /^(?:VP8X|ALPH|VP8 |VP8L)$/;
const ORDER = /^(?:VP8X,(?:ALPH,VP8 |VP8 |VP8L)|VP8 |VP8L)$/;
const FLAG = { alpha: 0x10, animation: 0x02 };

/** The size of a still WebP that contains only a picture, or null. */
export function checkWebp(bytes: Uint8Array): ImageSize | null {
  const chunks = readChunks(bytes);
  const image = chunks?.at(-1);
  if (!chunks || !image || !ORDER.test(chunks.map(({ type }) => type).join())) return null;
  const size = image.type === 'VP8L' ? losslessSize(image.data) : lossySize(image.data);
  const frame = chunks.length > 1 ? chunks[0]?.data : undefined;
  if (!frame || !size) return size;

  const [flags = 0, ...reserved] = frame.subarray(0, 4);
  if (frame.length !== 10 || flags & ~FLAG.alpha || reserved.some((byte) => byte !== 0)) return null;
  const canvas = [1 + numberAt(frame, 4, 3), 1 + numberAt(frame, 7, 3)];
  if (canvas[0] !== size[0] || canvas[1] !== size[1]) return null;
  if (image.type === 'VP8L') return size;
  // a lossy picture has its transparency in a separate chunk, and only when the flag says so
  const alpha = chunks.find(({ type }) => type === 'ALPH');
  return Boolean(flags) === Boolean(alpha) && (!alpha || alpha.data.length >= 2) ? size : null;
}

/** Removes all chunks that are not needed to draw the picture. Throws for an animation. Null when this is not a complete WebP. */
export function stripWebp(bytes: Uint8Array): Uint8Array | null {
  const chunks = readChunks(bytes);
  if (!chunks) return null;
  const moves = ({ type, data: [flags = 0] }: Chunk) =>
    /^AN(?:IM|MF)$/.test(type) || (type === 'VP8X' && flags & FLAG.animation);
  if (chunks.some(moves)) throw new Error('Use a still logo image');
  const kept = chunks.filter(({ type }) => KEPT.test(type)).map(writeChunk);
  const body = concatBytes(utf8('WEBP'), ...kept);
  return concatBytes(utf8('RIFF'), lengthOf(body), body);
}

function writeChunk({ type, data }: Chunk): Uint8Array {
  const clean = data.slice();
  if (type === 'VP8X') clean[0] = (clean[0] ?? 0) & FLAG.alpha;
  return concatBytes(utf8(type), lengthOf(clean), clean, new Uint8Array(clean.length % 2));
}

/** Null unless the chunks fill the file exactly. */
function readChunks(bytes: Uint8Array): readonly Chunk[] | null {
  if (textAt(bytes, 0) !== 'RIFF' || textAt(bytes, 8) !== 'WEBP') return null;
  if (numberAt(bytes, 4, 4) !== bytes.length - 8) return null;
  const chunks: Chunk[] = [];
  let at = HEADER_BYTES;
  while (at + 8 <= bytes.length) {
    const length = numberAt(bytes, at + 4, 4);
    const end = at + 8 + length;
    if (end + (length % 2) > bytes.length || (length % 2 && bytes[end] !== 0)) return null;
    chunks.push({ type: textAt(bytes, at), data: bytes.subarray(at + 8, end) });
    at = end + (length % 2);
  }
  return at === bytes.length ? chunks : null;
}

function lossySize(data: Uint8Array): ImageSize | null {
  const isKeyFrame = data.length >= 10 && !((data[0] ?? 1) & 1);
  if (!isKeyFrame || numberAt(data, 3, 3) !== 0x2a019d) return null;
  return [numberAt(data, 6, 2) & 0x3fff, numberAt(data, 8, 2) & 0x3fff];
}

function losslessSize(data: Uint8Array): ImageSize | null {
  if (data.length < 5 || data[0] !== 0x2f) return null;
  const header = numberAt(data, 1, 4);
  return header >>> 29 === 0 ? [1 + (header & 0x3fff), 1 + ((header >>> 14) & 0x3fff)] : null;
}

const textAt = (bytes: Uint8Array, at: number) => String.fromCharCode(...bytes.subarray(at, at + 4));

/** Reads a number whose least significant byte comes first. */
function numberAt(bytes: Uint8Array, at: number, length: number): number {
  let value = 0;
  for (let index = length - 1; index >= 0; index--) value = value * 256 + (bytes[at + index] ?? 0);
  return value;
}

function lengthOf({ length }: Uint8Array): Uint8Array {
  const field = new Uint8Array(4);
  new DataView(field.buffer).setUint32(0, length, true);
  return field;
}
