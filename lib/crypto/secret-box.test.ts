/*
 * Checks that a sealed box opens unchanged, and throws after a change to its bytes, key or
 * context.
 */
import { expect, it } from 'vitest';
import { utf8 } from './bytes.ts';
import { openBytes, sealBytes } from './secret-box.ts';

it('opens a box only when it is whole, with its key and in its own context', () => {
  const key = new Uint8Array(32).fill(7);
  const place = utf8('quendle.device');
  const box = sealBytes(utf8('secret'), key, place);
  expect(openBytes(box, key, place)).toEqual(utf8('secret'));
  // Each sealing draws a new nonce, so equal input gives different boxes.
  expect(sealBytes(utf8('secret'), key, place)).not.toEqual(box);

  // Flips one bit of the authentication tag at the end.
  const damaged = box.with(box.length - 1, (box.at(-1) ?? 0) ^ 1);
  expect(() => openBytes(damaged, key, place)).toThrow();
  // Ten bytes do not even hold the 24-byte nonce.
  expect(() => openBytes(box.subarray(0, 10), key, place)).toThrow();
  expect(() => openBytes(box, new Uint8Array(32), place)).toThrow();
  expect(() => openBytes(box, key, utf8('quendle.other'))).toThrow();
});
