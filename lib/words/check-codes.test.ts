/*
 * Pins the codes that two people compare, so that a change in how they are made shows up here.
 * Fixed bytes go through `encodeCheckCode` in each format, `checkHmac` is compared with Node's own
 * HMAC, and `deriveRolePair` joins both steps. The fixed words and digits matter because two
 * devices agree only if both derive exactly the same code.
 */
import { createHmac } from 'node:crypto';
import { expect, test } from 'vitest';
import { toHex } from '../crypto/bytes.ts';
import { type CheckCodeFormat, checkHmac, deriveRolePair, encodeCheckCode } from './check-codes.ts';

/**
 * The bytes 0 to 31, so a slice shows its own position: `subarray(7, 11)` is 07 08 09 0a.
 */
const bytes = Uint8Array.from({ length: 32 }, (_, index) => index);
const words = (count: number): CheckCodeFormat => ({ format: 'words', count });
const numbers = Array.from({ length: 2048 }, (_, index) => `w${index}`);

// Two bytes are read as a big-endian number, modulo 2048: 8, 0 is 2048 and gives place 0, while
// 255, 255 is 65535 and gives place 2047, the last word. Seven hex digits take four bytes, and the
// eighth digit is cut off.
test.each<[string, CheckCodeFormat | undefined, Uint8Array]>([
  ['abacus', undefined, new Uint8Array([8, 0])],
  ['abacus zoom', words(2), new Uint8Array([8, 0, 255, 255])],
  ['above double lucky ruler acorn drama', words(6), bytes],
  ['w1', { format: 'words', wordlist: numbers }, bytes],
  ['0007', { format: 'pin' }, new Uint8Array([0, 0, 7])],
  ['1092785932', { format: 'pin', digits: 10 }, bytes.subarray(7)],
  ['0708090', { format: 'hex', length: 7 }, bytes.subarray(7, 11)],
])('%s is the code of its bytes', (code, format, source) => expect(encodeCheckCode(source, format)).toBe(code));

// The bytes are enough for one word only. Two words need four bytes, a PIN of the default four
// digits needs three, and the default eight hex digits need four. 17 words fail on the count,
// which is checked before the bytes.
test.each<[string, object]>([
  ['Word count must be an integer 1–16', words(17)],
  ['Not enough bytes for requested word count', words(2)],
  ['Wordlist must contain exactly 2048 entries', { format: 'words', wordlist: ['one'] }],
  ['PIN digits must be an integer 1–10', { format: 'pin', digits: 11 }],
  ['Not enough bytes for 4-digit PIN: need 3, got 2', { format: 'pin' }],
  ['Hex length must be an integer 1–64', { format: 'hex', length: 0 }],
  ['Not enough bytes: need 4, got 2', { format: 'hex' }],
  ['Unsupported encoding format: runes', { format: 'runes' }],
])('two bytes make no code: %s', (fault, format) =>
  expect(() => encodeCheckCode(bytes.subarray(0, 2), format as CheckCodeFormat)).toThrow(fault),
);

test('the bytes of a code depend on the secret, the context, the identity and the counter', () => {
  // Both updates form one message: context, zero byte, identity, then the counter as four
  // big-endian bytes.
  const expected = createHmac('sha256', bytes)
    .update('tea\0ann')
    .update(new Uint8Array([255, 255, 255, 254]));
  expect(toHex(checkHmac(toHex(bytes), 'tea', 0xffff_fffe, 'ann'))).toBe(expected.digest('hex'));
  expect(checkHmac(bytes, 'tea', 0)).not.toEqual(checkHmac(bytes, 'tea', 1));
  expect(() => checkHmac(bytes.subarray(0, 15), 'tea', 0)).toThrow('Secret must be at least 16 bytes, got 15');
  expect(() => checkHmac(bytes, ' ', 0)).toThrow('context must be');
  expect(() => checkHmac(bytes, 'tea', 0, 'a\0b')).toThrow('identity must not contain null bytes');
  // The nearest values outside the range. Written as 32 bits they would wrap to 4294967295 and 0,
  // and so repeat the code of another counter.
  for (const counter of [-1, 0x1_0000_0000]) expect(() => checkHmac(bytes, 'tea', counter)).toThrow(RangeError);
});

test('each side of a check has its own code, in the format that both chose', () => {
  const pair = (purpose: string, roles: [string, string], counter = 0, format = words(3)) => [
    ...deriveRolePair(bytes, purpose, roles, counter, format),
  ];
  expect(pair('door', ['host', 'guest'])).toEqual([
    ['host', 'angle recorder seafood'],
    ['guest', 'rustic sapling beverage'],
  ]);
  expect(pair('door', ['host', 'guest'], 1)).not.toEqual(pair('door', ['host', 'guest']));
  expect(pair('door', ['host', 'guest'], 0, { format: 'pin' })[0]?.[1]).toMatch(/^\d{4}$/);
  // Equal roles would give both sides the same code, and the map would keep a single entry.
  expect(() => pair('door', ['host', 'host'])).toThrow('Roles must be distinct, got ["host","host"]');
  expect(() => pair('door', ['host', ' '])).toThrow('Both roles must be');
  expect(() => pair('do\0or', ['host', 'guest'])).toThrow('namespace must not contain null bytes');
});
