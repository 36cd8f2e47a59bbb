/*
 * Rebuilds a WebP file from the chunks that are needed to show it, and refuses one whose lengths
 * do not add up. `chunksIn` walks the top level and, through `cleanFrame`, the inside of each
 * animation frame, where fewer types are kept. Dropping chunks changes sizes, so those of the
 * frames and then that of the file are written anew.
 */
import { concatBytes } from '../../../../lib/crypto/bytes.ts';
import { refusal } from './refusals.ts';

const RIFF_HEADER = 12;
const CHUNK_HEADER = 8;
const FRAME_HEADER = 16;
const SHORTEST = RIFF_HEADER + CHUNK_HEADER;

const STILL = ['VP8 ', 'VP8L', 'ALPH'];
const WHOLE = new Set([...STILL, 'ANIM', 'VP8X']);
const IN_FRAME = new Set(STILL);

const FEATURES_LENGTH = 10;
/** All feature flags but those that announce a colour profile, EXIF and XMP. */
const KEPT_FEATURES = 0xd3;

type Chunk = { readonly type: string; readonly whole: Uint8Array; readonly data: Uint8Array };

/** Keeps the pictures and their timing. */
export function cleanWebpMetadata(webp: Uint8Array): Uint8Array<ArrayBuffer> {
  if (webp.length < SHORTEST) throw refusal();
  // The size at byte 4 leaves out the first 8 bytes. Whatever lies behind `end` is not copied.
  const end = CHUNK_HEADER + littleEndian(webp).getUint32(4, true);
  if (end > webp.length) throw refusal();
  const kept = [...chunksIn(webp.subarray(RIFF_HEADER, end))].map(cleanChunk);
  const clean = concatBytes(webp.subarray(0, RIFF_HEADER), ...kept);
  littleEndian(clean).setUint32(4, clean.length - CHUNK_HEADER, true);
  return clean;
}

function cleanChunk({ type, whole, data }: Chunk): Uint8Array {
  if (type === 'ANMF') return cleanFrame(data);
  if (!WHOLE.has(type)) return new Uint8Array();
  if (type !== 'VP8X') return whole;
  if (data.length !== FEATURES_LENGTH) throw refusal();
  // A copy, because `whole` is a view into the caller's bytes. Flags 0x2e become 0x02.
  const features = whole.slice();
  features[CHUNK_HEADER] = (data[0] ?? 0) & KEPT_FEATURES;
  return features;
}

function cleanFrame(data: Uint8Array): Uint8Array {
  if (data.length < FRAME_HEADER) throw refusal();
  const kept = [...chunksIn(data.subarray(FRAME_HEADER))].filter(({ type }) => IN_FRAME.has(type));
  const header = new Uint8Array(CHUNK_HEADER);
  header.set([0x41, 0x4e, 0x4d, 0x46]);
  // Counts whole chunks with header and padding: one picture of 3 bytes takes 12, so the frame
  // says 16 + 12 = 28.
  const size = kept.reduce((length, { whole }) => length + whole.length, FRAME_HEADER);
  littleEndian(header).setUint32(4, size, true);
  return concatBytes(header, data.subarray(0, FRAME_HEADER), ...kept.map(({ whole }) => whole));
}

/** Chunks begin at even places: one of odd length has a zero byte behind it. */
function* chunksIn(bytes: Uint8Array): Generator<Chunk> {
  for (let at = 0; at < bytes.length; ) {
    if (at + CHUNK_HEADER > bytes.length) throw refusal();
    const size = littleEndian(bytes).getUint32(at + 4, true);
    // The padding is not part of `size`: 3 bytes of data end at 8 + 3 + 1 = 12. Each step moves at
    // least 8 bytes on, so the loop ends even with empty chunks.
    const end = at + CHUNK_HEADER + size + (size % 2);
    if (end > bytes.length) throw refusal();
    yield {
      type: String.fromCharCode(...bytes.subarray(at, at + 4)),
      whole: bytes.subarray(at, end),
      data: bytes.subarray(at + CHUNK_HEADER, at + CHUNK_HEADER + size),
    };
    at = end;
  }
}

/**
 * The offset matters: `subarray` shares the buffer of the whole file, and without it reads would
 * start at that buffer's beginning.
 */
const littleEndian = (bytes: Uint8Array): DataView => new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
