import { concatBytes } from '../../../../lib/crypto/bytes.ts';
import { refusal } from './refusals.ts';

const END_OF_IMAGE = 0xd9;
const START_OF_SCAN = 0xda;
const COMMENT = 0xfe;
const ADOBE = 0xee;
/** "Adobe", a version, two fields of flags and how the colours are coded. */
const ADOBE_LENGTH = 12;

/** Drops what programs and cameras wrote beside the picture. The pixels stay as they are. */
export function stripJpegMetadata(jpeg: Uint8Array): Uint8Array {
  if (jpeg[0] !== 0xff || jpeg[1] !== 0xd8) throw refusal('document');
  const kept = [jpeg.subarray(0, 2)];
  for (let at = 2; at < jpeg.length; ) {
    if (jpeg[at] !== 0xff) throw refusal('document');
    while (jpeg[at + 1] === 0xff) at += 1;
    const marker = jpeg[at + 1];
    if (marker === END_OF_IMAGE) {
      kept.push(jpeg.subarray(at, at + 2));
      break;
    }
    const length = ((jpeg[at + 2] ?? 0) << 8) | (jpeg[at + 3] ?? 0);
    let end = at + 2 + length;
    if (marker === undefined || length < 2 || end > jpeg.length) throw refusal('document');
    if (marker === START_OF_SCAN) end = endOfScan(jpeg, end);
    kept.push(cleanSegment(marker, jpeg.subarray(at, end)));
    at = end;
  }
  return concatBytes(...kept);
}

function cleanSegment(marker: number, segment: Uint8Array): Uint8Array {
  if (marker === ADOBE && String.fromCharCode(...segment.subarray(4, 9)) === 'Adobe') {
    // without it, pictures in RGB and in printing colours come out in wrong ones
    const colours = segment.subarray(4, 4 + ADOBE_LENGTH);
    return Uint8Array.of(0xff, ADOBE, 0, colours.length + 2, ...colours);
  }
  const tells = (marker >= 0xe0 && marker <= 0xef) || marker === COMMENT;
  return tells ? new Uint8Array() : segment;
}

/** In coded data FF stands before 00 (a plain FF) or a restart mark. Anything else begins the next segment. */
function endOfScan(jpeg: Uint8Array, from: number): number {
  for (let at = jpeg.indexOf(0xff, from); at >= 0; at = jpeg.indexOf(0xff, at + 1)) {
    const next = jpeg[at + 1] ?? 0;
    if (next !== 0 && (next < 0xd0 || next > 0xd7)) return at;
  }
  return jpeg.length;
}
