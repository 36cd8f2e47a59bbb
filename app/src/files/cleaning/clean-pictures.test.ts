/*
 * Feeds four picture cleaners small files built byte by byte and compares the result with the
 * exact bytes that should remain. For PNG, GIF, WebP and JPEG alike, one test mixes wanted parts
 * with telling ones, and a table lists damaged or unfamiliar files that must be refused. Input and
 * expectation are built from the same pieces, so a part that is kept whole has to come through
 * byte for byte. JPEG refuses with the text about documents, the other three with the one about
 * files.
 */
import { describe, expect, test } from 'vitest';
import { concatBytes, fromHex, utf8 } from '../../../../lib/crypto/bytes.ts';
import { cleanGifMetadata } from './clean-gif.ts';
import { cleanPngMetadata } from './clean-png.ts';
import { cleanWebpMetadata } from './clean-webp.ts';
import { REFUSALS } from './refusals.ts';
import { stripJpegMetadata } from './strip-jpeg.ts';

/**
 * Lowest byte first. `Uint8Array.of` keeps the low eight bits of each value, so lengths up to
 * 65535 come out right: 300 gives 44, 1, 0, 0.
 */
const littleEndian = (value: number) => Uint8Array.of(value, value >> 8, 0, 0);

describe('PNG', () => {
  // The length has one byte here, so data must stay below 256 ASCII characters. The cleaner copies
  // checksums unread, so any four bytes do.
  const chunk = (type: string, data = '') =>
    concatBytes(Uint8Array.of(0, 0, 0, data.length), utf8(type + data), utf8('sum!'));
  const png = (...chunks: Uint8Array[]) => concatBytes(fromHex('89504e470d0a1a0a'), ...chunks);
  const [header, pixels, end] = [chunk('IHDR', 'size'), chunk('IDAT', 'pixels'), chunk('IEND')];

  test('keeps what draws the picture and nothing behind its end', () => {
    const told = png(header, chunk('tEXt', 'me'), chunk('eXIf', 'here'), chunk('acTL'), pixels, end, utf8('hidden'));
    expect(cleanPngMetadata(told)).toEqual({ bytes: png(header, chunk('acTL'), pixels, end), animated: true });
  });

  // `NEWS` starts with a capital, so it may not be dropped silently. The cut `IDAT` claims 6 bytes
  // of data, 18 with its frame, and 17 are there.
  test.each([
    ['an unknown part that it needs', png(header, chunk('NEWS'), pixels, end)],
    ['no end', png(header, pixels)],
    ['a part longer than the file', png(header, pixels.subarray(0, -1))],
  ])('with %s is refused', (_, file) => {
    expect(() => cleanPngMetadata(file)).toThrow(REFUSALS.file);
  });
});

describe('GIF', () => {
  // two colours, then one pixel
  const screen = concatBytes(utf8('GIF89a'), fromHex('01000100800000000000ffffff'));
  const timing = fromHex('21f904000a000000');
  const image = fromHex('2c0000000001000100000202440100');
  // Loop and XMP blocks both open with 21 FF 0B, so only the eleven letters that follow tell them
  // apart.
  const loop = concatBytes(fromHex('21ff0b'), utf8('NETSCAPE2.0'), fromHex('0301000000'));
  const xmp = concatBytes(fromHex('21ff0b'), utf8('XMP DataXMP'), fromHex('026d6500'));
  const comment = fromHex('21fe026d6500');
  const end = fromHex('3b');

  test('keeps frames, timing and the loop', () => {
    const told = concatBytes(screen, loop, xmp, comment, timing, image, end, utf8('hidden'));
    expect(cleanGifMetadata(told)).toEqual(concatBytes(screen, loop, timing, image, end));
  });

  // Cut after 12 bytes, the image still promises two bytes of data, but they and the closing zero
  // are gone.
  test.each([
    ['text to be drawn', concatBytes(screen, fromHex('2101026d6500'), image, end)],
    ['no end', concatBytes(screen, image)],
    ['half an image', concatBytes(screen, image.subarray(0, 12))],
    ['a foreign block', concatBytes(screen, fromHex('00'), end)],
  ])('with %s is refused', (_, file) => {
    expect(() => cleanGifMetadata(file)).toThrow(REFUSALS.file);
  });
});

describe('WebP', () => {
  const chunk = (type: string, data: Uint8Array) =>
    concatBytes(utf8(type), littleEndian(data.length), data, new Uint8Array(data.length % 2));
  const webp = (...chunks: Uint8Array[]) => {
    const body = concatBytes(utf8('WEBP'), ...chunks);
    return concatBytes(utf8('RIFF'), littleEndian(body.length), body);
  };
  const features = (flags: number) => chunk('VP8X', Uint8Array.of(flags, 0, 0, 0, 0, 0, 0, 0, 0, 0));
  const frame = (...chunks: Uint8Array[]) => chunk('ANMF', concatBytes(new Uint8Array(16), ...chunks));
  const [pixels, exif] = [chunk('VP8 ', utf8('odd')), chunk('EXIF', utf8('me'))];

  test('keeps the pictures and no longer announces the rest', () => {
    const told = webp(
      features(0x2e),
      chunk('ICCP', utf8('mine')),
      frame(exif, pixels),
      exif,
      chunk('XMP ', utf8('me')),
    );
    // 0x2e announces a profile (0x20), EXIF (0x08), XMP (0x04) and animation (0x02); only the last
    // may remain. The data of the frame shrinks from 38 bytes to 28, so its length must be written
    // anew.
    expect(cleanWebpMetadata(told)).toEqual(webp(features(0x02), frame(pixels)));
  });

  test.each([
    ['a wrong length', webp(pixels).subarray(0, -1)],
    ['features cut short', webp(chunk('VP8X', Uint8Array.of(0)))],
    ['a frame cut short', webp(chunk('ANMF', utf8('short')))],
  ])('with %s is refused', (_, file) => {
    expect(() => cleanWebpMetadata(file)).toThrow(REFUSALS.file);
  });
});

describe('JPEG inside a document', () => {
  // FF 00 and FF D0 belong to the coded data: ending the scan at either would break the test.
  const scan = fromHex('ffda0003010aff00bbffd0cc');
  const [start, tables, end] = [fromHex('ffd8'), fromHex('ffdb0003aa'), fromHex('ffd9')];
  const camera = concatBytes(fromHex('ffe10004'), utf8('me'));
  const comment = concatBytes(fromHex('fffffe0004'), utf8('me'));

  test('keeps the picture, and how its colours are coded', () => {
    const colours = concatBytes(utf8('Adobe'), fromHex('00640000000001'));
    // Length 16 counts its own two bytes, 12 about colours and two stray letters. Without the
    // letters it must say 14.
    const adobe = concatBytes(fromHex('ffee0010'), colours, utf8('me'));
    const told = concatBytes(start, camera, adobe, comment, tables, scan, end, utf8('hidden'));
    const keptAdobe = concatBytes(fromHex('ffee000e'), colours);
    expect(stripJpegMetadata(told)).toEqual(concatBytes(start, keptAdobe, tables, scan, end));
  });

  test.each([
    ['another beginning', utf8('PNG')],
    ['a segment longer than the file', concatBytes(start, camera.subarray(0, -1))],
    ['bytes between segments', concatBytes(start, utf8('x'), end)],
  ])('with %s is refused', (_, file) => {
    expect(() => stripJpegMetadata(file)).toThrow(REFUSALS.document);
  });
});
