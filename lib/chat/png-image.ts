import { concatBytes } from '../crypto/bytes.ts';

export type ImageSize = readonly [width: number, height: number];

type Chunk = { readonly type: string; readonly data: Uint8Array; readonly whole: Uint8Array };

const SIGNATURE = [0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a];
/** The allowed chunks, each with the length of its data. Any other chunk of a PNG could reveal something about its author. */
const KEPT: ReadonlyMap<string, readonly [least: number, most: number]> = new Map([
  ['IHDR', [13, 13]],
  ['PLTE', [3, 768]],
  ['tRNS', [0, 256]],
  ['sRGB', [1, 1]],
  ['gAMA', [4, 4]],
  ['cHRM', [32, 32]],
  ['IDAT', [1, Number.POSITIVE_INFINITY]],
  ['IEND', [0, 0]],
]);
const ORDER = /^IHDR(?:,(?:PLTE|tRNS|sRGB|gAMA|cHRM))*(?:,IDAT)+,IEND$/;
const ANIMATION = /^(?:acTL|fcTL|fdAT)$/;

/** The size of a still PNG that contains only a picture, or null. */
export function checkPng(bytes: Uint8Array): ImageSize | null {
  const chunks = readChunks(bytes);
  const header = chunks?.[0]?.data;
  if (!chunks || !header || !ORDER.test(chunks.map(({ type }) => type).join())) return null;
  const single = chunks.map(({ type }) => type).filter((type) => type !== 'IDAT');
  if (new Set(single).size < single.length || !chunks.every(isSound)) return null;
  const [compression, filter, interlace = 0] = header.subarray(10);
  return compression === 0 && filter === 0 && interlace <= 1 ? [numberAt(header, 0), numberAt(header, 4)] : null;
}

/** Removes all chunks that are not needed to draw the picture. Throws for an animation. Null when this is not a complete PNG. */
export function stripPng(bytes: Uint8Array): Uint8Array | null {
  const chunks = readChunks(bytes);
  if (!chunks) return null;
  if (chunks.some(({ type }) => ANIMATION.test(type))) throw new Error('Use a still logo image');
  // a capital first letter means that the picture cannot be drawn without this chunk
  if (chunks.some(({ type }) => !KEPT.has(type) && !/^[a-z]/.test(type))) return null;
  const kept = chunks.filter(({ type }) => KEPT.has(type)).map(({ whole }) => whole);
  return concatBytes(bytes.subarray(0, SIGNATURE.length), ...kept);
}

/** Null unless the chunks fill the file exactly. */
function readChunks(bytes: Uint8Array): readonly Chunk[] | null {
  if (!SIGNATURE.every((byte, index) => bytes[index] === byte)) return null;
  const chunks: Chunk[] = [];
  let at = SIGNATURE.length;
  while (at + 12 <= bytes.length) {
    const end = at + 12 + numberAt(bytes, at);
    if (end > bytes.length) return null;
    const type = String.fromCharCode(...bytes.subarray(at + 4, at + 8));
    chunks.push({ type, data: bytes.subarray(at + 8, end - 4), whole: bytes.subarray(at, end) });
    at = end;
  }
  return at === bytes.length ? chunks : null;
}

function isSound({ type, data, whole }: Chunk): boolean {
  const [least, most] = KEPT.get(type) ?? [1, 0];
  if (data.length < least || data.length > most || (type === 'PLTE' && data.length % 3 !== 0)) return false;
  return numberAt(whole, whole.length - 4) === crc32(whole.subarray(4, -4));
}

const numberAt = (bytes: Uint8Array, at: number): number =>
  new DataView(bytes.buffer, bytes.byteOffset + at, 4).getUint32(0);

const CRC_TABLE = Uint32Array.from({ length: 256 }, (_, byte) => {
  for (let bit = 0; bit < 8; bit++) byte = byte & 1 ? (byte >>> 1) ^ 0xedb88320 : byte >>> 1;
  return byte;
});

function crc32(bytes: Uint8Array): number {
  let crc = 0xffffffff;
  for (const byte of bytes) crc = (crc >>> 8) ^ (CRC_TABLE[(crc ^ byte) & 0xff] as number);
  return ~crc >>> 0;
}
