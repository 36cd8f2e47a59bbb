import { concatBytes } from '../../../../lib/crypto/bytes.ts';
import { refusal } from './refusals.ts';

const SCREEN_LENGTH = 13;
const IMAGE_DESCRIPTOR_LENGTH = 10;
const TRAILER = 0x3b;
const IMAGE = 0x2c;
const EXTENSION = 0x21;
const GRAPHIC_CONTROL = 0xf9;
const COMMENT = 0xfe;
const APPLICATION = 0xff;

/** The smallest file: a screen and the trailer. */
const SHORTEST = SCREEN_LENGTH + 1;

/** Keeps frames, their timing and how often they repeat; comments and what programs left behind go. */
export function cleanGifMetadata(gif: Uint8Array): Uint8Array<ArrayBuffer> {
  if (gif.length < SHORTEST) throw refusal();
  let at = SCREEN_LENGTH + colourTableLength(byteAt(gif, 10));
  const kept = [slice(gif, 0, at)];
  while (gif[at] !== TRAILER) {
    const start = at;
    if (gif[at] === IMAGE) {
      const packed = byteAt(gif, at + IMAGE_DESCRIPTOR_LENGTH - 1);
      const codeSize = at + IMAGE_DESCRIPTOR_LENGTH + colourTableLength(packed);
      at = endOfBlocks(gif, codeSize + 1);
      kept.push(slice(gif, start, at));
    } else if (gif[at] === EXTENSION) {
      at = endOfBlocks(gif, at + 2);
      const extension = slice(gif, start, at);
      if (isTiming(extension) || isLoopCount(extension)) kept.push(extension);
      else if (extension[1] !== COMMENT && extension[1] !== APPLICATION) throw refusal();
    } else throw refusal();
  }
  return concatBytes(...kept, Uint8Array.of(TRAILER));
}

const colourTableLength = (packed: number): number => (packed & 0x80 ? 3 * 2 ** ((packed & 7) + 1) : 0);

/** Data stands in blocks of up to 255 bytes behind their length; an empty one ends them. */
function endOfBlocks(gif: Uint8Array, from: number): number {
  let at = from;
  while (byteAt(gif, at) !== 0) at += 1 + byteAt(gif, at);
  return at + 1;
}

const isTiming = (extension: Uint8Array): boolean =>
  extension[1] === GRAPHIC_CONTROL && extension.length === 8 && extension[2] === 4;

function isLoopCount(extension: Uint8Array): boolean {
  if (extension[1] !== APPLICATION || extension.length !== 19 || extension[2] !== 11) return false;
  const program = String.fromCharCode(...extension.subarray(3, 14));
  return /^(NETSCAPE2\.0|ANIMEXTS1\.0)$/.test(program) && extension[14] === 3 && extension[15] === 1;
}

function byteAt(gif: Uint8Array, at: number): number {
  const byte = gif[at];
  if (byte === undefined) throw refusal();
  return byte;
}

function slice(gif: Uint8Array, start: number, end: number): Uint8Array {
  if (end > gif.length) throw refusal();
  return gif.subarray(start, end);
}
