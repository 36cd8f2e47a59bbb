/*
 * Holds the sealed format and the key derivation to fixed bytes, so that a change which would
 * break devices already using them fails here. It also covers the limits: damaged and shortest
 * frames, the last frame number, and codecs without a known prefix.
 */
import { expect, test } from 'vitest';
import { startAesGcm } from '../../crypto/aes-gcm.ts';
import { fromHex, toHex } from '../../crypto/bytes.ts';
import { deriveMediaKey } from '../../room/room-keys.ts';
import { codecPrefixLength, frameIv, openMediaFrame, sealMediaFrame } from './media-frame.ts';

const key = deriveMediaKey(
  Uint8Array.from({ length: 32 }, (_, index) => index),
  'c'.repeat(64),
);
const SEALED = '101112131415161718193cff6b132712a629496372167001be66d3fc77f7b05e0102030405060708000001000a';
const bytes = (hex: string) => new Uint8Array(fromHex(hex));

test('a frame opens only with the key of its device, and only unchanged', async () => {
  expect(toHex(key)).toBe('83f0191c7f07360f10bd11918c00f62862471300d5aaafd4e858f254e558d429');
  const aes = await startAesGcm(key);
  const frame = Uint8Array.from({ length: 16 }, (_, index) => 16 + index);
  expect(await openMediaFrame(bytes(SEALED), aes)).toEqual(frame);
  // The counter 256 becomes 00000100 after the salt, and the closing 0a is the 10 unencrypted
  // bytes.
  expect(toHex(await sealMediaFrame(frame, aes, frameIv(fromHex('0102030405060708'), 256), 10))).toBe(SEALED);
  // This includes the readable prefix, which is authenticated too, and the last byte, where 10
  // becomes 11 and moves the split.
  for (let at = 0; at < SEALED.length / 2; at++) {
    const changed = bytes(SEALED);
    changed[at] = (changed[at] as number) ^ 1;
    expect(await openMediaFrame(changed, aes), `byte ${at}`).toBeNull();
  }
  // One byte less than the shortest frame, 16 + 12 + 1 = 29, which is what the empty frame below
  // comes to.
  expect(await openMediaFrame(bytes(SEALED).slice(0, 28), aes)).toBeNull();
  expect(await openMediaFrame(await sealMediaFrame(new Uint8Array(), aes, frameIv(frame, 0), 0), aes)).toEqual(
    new Uint8Array(),
  );
});

test('a nonce is never used twice, and forwarders can read the parts that they need', () => {
  expect(toHex(frameIv(new Uint8Array(8), 2 ** 32 - 1))).toBe('0000000000000000ffffffff');
  // Written as 32 bits, this number would become 0 again and repeat the first nonce.
  expect(() => frameIv(new Uint8Array(8), 2 ** 32)).toThrow('rekey rather than wrap');
  expect([codecPrefixLength('video/VP8', true), codecPrefixLength('video/VP8', false)]).toEqual([10, 3]);
  expect([codecPrefixLength('audio/opus', false), codecPrefixLength('video/H264', true)]).toEqual([1, null]);
});
