/*
 * Checks the streaming hash against known values and against the whole-message hash for many
 * lengths and cuts.
 */
import { expect, it } from 'vitest';
import { toHex, utf8 } from './bytes.ts';
import { sha256 } from './hash.ts';
import { startSha256 } from './sha256-stream.ts';

const hashOf = (...pieces: readonly Uint8Array[]) => {
  const stream = startSha256();
  for (const piece of pieces) stream.update(piece);
  return toHex(stream.digest());
};

it('hashes as the standard says', () => {
  expect(hashOf(utf8('abc'))).toBe('ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad');
  expect(hashOf()).toBe('e3b0c44298fc1c149afbf4c8996fb92427ae41e4649b934ca495991b7852b855');
});

it('gives one hash for one message, wherever its pieces are cut', () => {
  const bytes = Uint8Array.from({ length: 400 }, (_, index) => index * 37 + (index >> 3));
  // These lengths cross several 64-byte blocks and the point where the padding needs another
  // block.
  for (let length = 0; length <= 200; length++) {
    // Starting at 3 gives views that do not begin at their buffer's start.
    const message = bytes.subarray(3, 3 + length);
    // For length 10 the cut is 70 % 11 = 4, giving pieces of 4, 1 and 5 bytes.
    const cut = (length * 7) % (length + 1);
    const pieces = [message.subarray(0, cut), message.subarray(cut, cut + 1), message.subarray(cut + 1)];
    expect(hashOf(...pieces)).toBe(toHex(sha256(message)));
  }
});
