import { expect, test } from 'vitest';
import { imageDimensions } from './image-header.ts';

const ascii = (text: string) => [...text].map((letter) => letter.charCodeAt(0));
const bytes = (...parts: readonly (string | readonly number[])[]) =>
  Uint8Array.from(parts.flatMap((part) => (typeof part === 'string' ? ascii(part) : part)));

const PNG = [0x89, ...ascii('PNG\r\n'), 0x1a, 0x0a];
const chunk = (type: string, data: readonly number[]) => [0, 0, 0, data.length, ...ascii(type), ...data, 0, 0, 0, 0];
const header = chunk('IHDR', [0, 0, 0x10, 1, 0, 0, 0x10, 0, 8, 6, 0, 0, 0]);
const webp = (type: string, data: readonly number[]) => bytes('RIFF', [0, 0, 0, 0], 'WEBP', type, [0, 0, 0, 0], data);
const JPEG = [0xff, 0xd8, 0xff, 0xe0, 0, 4, 1, 2];
const FRAME = [0xff, 0xff, 0xc2, 0, 11, 8, 0, 10, 0x20, 1, 1, 1, 0x11, 0];

test.each([
  ['a PNG', bytes(PNG, header, chunk('IEND', [])), [4097, 4096]],
  ['an animated PNG', bytes(PNG, header, chunk('acTL', [])), null],
  ['a PNG that was cut short', bytes(PNG, header, chunk('IDAT', [1, 2, 3])).slice(0, -1), null],
  ['a WebP with a frame', webp('VP8X', [0, 0, 0, 0, 1, 2, 0, 3, 0, 0]), [514, 4]],
  ['an animated WebP', webp('VP8X', [2, 0, 0, 0, 1, 2, 0, 3, 0, 0]), null],
  ['a lossy WebP', webp('VP8 ', [0, 0, 0, 0x9d, 1, 0x2a, 0, 0x41, 1, 0]), [256, 1]],
  ['a lossless WebP', webp('VP8L', [0x2f, 9, 0x40, 0, 0, 0, 0, 0, 0, 0]), [10, 2]],
  ['a JPEG with fill bytes', bytes(JPEG, FRAME), [8193, 10]],
  ['a JPEG without a frame', bytes(JPEG, [0xff, 0xda, 0, 2]), null],
  ['a JPEG whose part is longer than the file', bytes(JPEG, [0xff, 0xe1, 0xff, 0xff]), null],
  ['a text', bytes('Dear all, this is no picture at all.'), null],
  ['nothing', bytes(), null],
])('the size of %s is known without decoding it: %s', (_what, file, size) => {
  expect(imageDimensions(file)).toEqual(size);
});
