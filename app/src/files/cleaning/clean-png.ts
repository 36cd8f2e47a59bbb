import { concatBytes } from '../../../../lib/crypto/bytes.ts';
import { refusal } from './refusals.ts';

const SIGNATURE_LENGTH = 8;
/** Length, type and checksum, round the data of every chunk. */
const CHUNK_FRAME = 12;
/** What draws the picture. Anything else that is not required (a lower-case first letter says so) tells stories. */
const DRAWS = new Set('IHDR PLTE IDAT IEND tRNS acTL fcTL fdAT sRGB gAMA cHRM'.split(' '));

export type CleanPng = { readonly bytes: Uint8Array<ArrayBuffer>; readonly animated: boolean };

/** Keeps the chunks that draw the picture, as they are, and nothing after the last one. */
export function cleanPngMetadata(png: Uint8Array): CleanPng {
  const view = new DataView(png.buffer, png.byteOffset, png.byteLength);
  const kept = [png.subarray(0, SIGNATURE_LENGTH)];
  let animated = false;
  for (let at = SIGNATURE_LENGTH; at + CHUNK_FRAME <= png.length; ) {
    const end = at + CHUNK_FRAME + view.getUint32(at);
    if (end > png.length) throw refusal();
    const type = String.fromCharCode(...png.subarray(at + 4, at + 8));
    if (DRAWS.has(type)) kept.push(png.subarray(at, end));
    else if (!/^[a-z]/.test(type)) throw refusal();
    if (type === 'acTL') animated = true;
    if (type === 'IEND') return { bytes: concatBytes(...kept), animated };
    at = end;
  }
  throw refusal();
}
