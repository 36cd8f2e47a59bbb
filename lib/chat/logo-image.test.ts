import { crc32, deflateSync } from 'node:zlib';
import { expect, test } from 'vitest';
import { concatBytes, utf8 } from '../crypto/bytes.ts';
import { canonicalLogoImage, logoOfMessage, makeLogoRecord, parseLogoRecord } from './logo-image.ts';

const PNG = 'image/png';
const REFUSED = 'Use a small square PNG or WebP logo without animation or embedded metadata';

const number = (value: number) => {
  const bytes = new Uint8Array(4);
  new DataView(bytes.buffer).setUint32(0, value);
  return bytes;
};
function chunk(type: string, data: Uint8Array): Uint8Array {
  const body = concatBytes(utf8(type), data);
  return concatBytes(number(data.length), body, number(crc32(body)));
}
/** A grey picture, with more chunks before it. */
function png(width: number, height: number, ...more: readonly Uint8Array[]): Uint8Array {
  const header = concatBytes(number(width), number(height), Uint8Array.of(8, 0, 0, 0, 0));
  const image = chunk('IDAT', deflateSync(new Uint8Array((width + 1) * height)));
  const signature = Uint8Array.of(0x89, 0x50, 0x4e, 0x47, 13, 10, 26, 10);
  return concatBytes(signature, chunk('IHDR', header), ...more, image, chunk('IEND', new Uint8Array()));
}
const author = chunk('tEXt', utf8('Author\0Ann'));

test('a logo is small, square and still, and says nothing about its author', () => {
  expect(makeLogoRecord(png(256, 256), PNG)).toMatchObject({ v: 1, mime: PNG, width: 256, height: 256 });
  const whole = png(8, 8);
  const wrong = [
    png(257, 257),
    png(8, 9),
    png(8, 8, author),
    concatBytes(whole, utf8('Ann')),
    whole.subarray(0, -1),
    whole.map((byte, index) => (index === 45 ? byte ^ 1 : byte)),
    png(8, 8, chunk('gAMA', number(1)), chunk('gAMA', number(1))),
  ];
  for (const bytes of wrong) expect(() => makeLogoRecord(bytes, PNG)).toThrow(REFUSED);
  expect(() => makeLogoRecord(whole, 'image/webp')).toThrow(REFUSED);
  expect(() => makeLogoRecord(new Uint8Array(16_385), PNG)).toThrow('Logo image exceeds the 16 KiB limit');
});

test('extra data from a canvas is removed, and animations are refused', () => {
  expect(canonicalLogoImage(png(8, 8, author), PNG)).toEqual(makeLogoRecord(png(8, 8), PNG));
  expect(() => canonicalLogoImage(png(8, 8, chunk('acTL', new Uint8Array(8))), PNG)).toThrow('Use a still logo image');
  expect(() => canonicalLogoImage(png(8, 8, chunk('NEED', new Uint8Array(8))), PNG)).toThrow('Invalid canvas logo');
});

test('a record has only one valid form', () => {
  const record = makeLogoRecord(png(8, 8), PNG);
  expect(parseLogoRecord({ ...record })).toEqual(record);
  const changes = [
    { width: 9 },
    { data: `${record.data}=` },
    { data: `${record.data}\n` },
    { sha256: '' },
    { by: 'Ann' },
  ];
  for (const change of changes) expect(parseLogoRecord({ ...record, ...change })).toBeNull();
});

test('a message has the logo that its text announces, only on the control channel', () => {
  const logo = makeLogoRecord(png(8, 8), PNG);
  const text = (sha256: string | null, more = {}) =>
    JSON.stringify({ op: 'logo', id: 'a1'.repeat(16), at: 1, sha256, ...more });
  expect(logoOfMessage(text(logo.sha256), logo, 'control')).toEqual(logo);
  expect(logoOfMessage(text(null, { carried: true }), null, 'control')).toBeNull();
  const wrong: Parameters<typeof logoOfMessage>[] = [
    [text(logo.sha256), logo, undefined],
    [text(logo.sha256), null, 'control'],
    [text(null), logo, 'control'],
    [text(null, { carried: false }), null, 'control'],
    [text(null, { by: 'Ann' }), null, 'control'],
    ['logo', null, 'control'],
  ];
  for (const message of wrong) expect(logoOfMessage(...message)).toBeUndefined();
});
