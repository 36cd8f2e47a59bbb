import type { ImageSize } from '../chat/png-image.ts';

const PNG_START = [0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a];
const JPEG_MARK = 0xff;
/** Nothing but pixels follows these. */
const JPEG_ENDS = [0xd9, 0xda];
/** What begins a frame, and with it the size; the gaps are tables. */
const JPEG_FRAMES = [0xc0, 0xc1, 0xc2, 0xc3, 0xc5, 0xc6, 0xc7, 0xc9, 0xca, 0xcb, 0xcd, 0xce, 0xcf];
const WEBP_ANIMATION = 0x02;

/** The size of a PNG, JPEG or WebP before anything decodes it, or null. Those that move have none. */
export function imageDimensions(bytes: Uint8Array): ImageSize | null {
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.length);
  if (bytes.length >= 24 && PNG_START.every((byte, at) => bytes[at] === byte)) return pngSize(view);
  if (bytes.length >= 30 && textAt(view, 0) === 'RIFF' && textAt(view, 8) === 'WEBP') return webpSize(view);
  return bytes[0] === JPEG_MARK && bytes[1] === 0xd8 ? jpegSize(view) : null;
}

function pngSize(view: DataView): ImageSize | null {
  for (let at = PNG_START.length; at < view.byteLength; ) {
    if (at + 12 > view.byteLength || textAt(view, at + 4) === 'acTL') return null;
    at += 12 + view.getUint32(at);
    if (at > view.byteLength) return null;
  }
  return [view.getUint32(16), view.getUint32(20)];
}

function webpSize(view: DataView): ImageSize | null {
  // three bytes, of which the last in the file may be the third
  const wide = (at: number) => view.getUint16(at, true) + (view.getUint8(at + 2) << 16);
  switch (textAt(view, 12)) {
    case 'VP8X':
      return view.getUint8(20) & WEBP_ANIMATION ? null : [1 + wide(24), 1 + wide(27)];
    case 'VP8 ':
      return [view.getUint16(26, true) & 0x3fff, view.getUint16(28, true) & 0x3fff];
    case 'VP8L': {
      const sides = view.getUint32(21, true);
      return view.getUint8(20) === 0x2f ? [1 + (sides & 0x3fff), 1 + ((sides >>> 14) & 0x3fff)] : null;
    }
  }
  return null;
}

function jpegSize(view: DataView): ImageSize | null {
  for (let at = 2; at + 4 <= view.byteLength; ) {
    if (view.getUint8(at) !== JPEG_MARK) return null;
    const mark = view.getUint8(at + 1);
    // marks may be filled up with more of the same
    if (mark === JPEG_MARK) {
      at++;
      continue;
    }
    const length = view.getUint16(at + 2);
    const end = at + 2 + length;
    if (JPEG_ENDS.includes(mark) || length < 2 || end > view.byteLength) return null;
    if (JPEG_FRAMES.includes(mark) && length >= 8) return [view.getUint16(at + 7), view.getUint16(at + 5)];
    at = end;
  }
  return null;
}

const textAt = (view: DataView, at: number) =>
  String.fromCharCode(...new Uint8Array(view.buffer, view.byteOffset + at, 4));
