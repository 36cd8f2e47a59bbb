/*
 * Checks that hex, base64url and UTF-8 restore what they were given, and that malformed text or
 * bytes throw.
 */
import { expect, it } from 'vitest';
import { fromBase64url, fromHex, fromUtf8, toBase64url, toHex, utf8 } from './bytes.ts';

it('bytes survive the way into each text form and back', () => {
  const bytes = Uint8Array.from({ length: 256 }, (_, index) => index);
  expect(fromHex(toHex(bytes))).toEqual(bytes);
  expect(fromHex('0AfF')).toEqual(Uint8Array.of(10, 255));
  expect(fromBase64url(toBase64url(bytes))).toEqual(bytes);
  // The 16 bits fill two characters and four bits of a third, whose two spare bits must be zero.
  expect(toBase64url(Uint8Array.of(251, 255))).toBe('-_8');
  expect(fromUtf8(utf8('\ufeffa Ω 🙂'))).toBe('\ufeffa Ω 🙂');
});

it.each([
  ['half a byte', () => fromHex('abc')],
  ['no hex', () => fromHex('0x12')],
  ['padding', () => fromBase64url('-_8=')],
  ['spare bits, which would give one value two texts', () => fromBase64url('-_9')],
  ['other base64', () => fromBase64url('+/8')],
  ['broken UTF-8', () => fromUtf8(Uint8Array.of(0xc3))],
])('refuses %s', (_name, read) => expect(read).toThrow());
