/*
 * Checks drop keys against fixed values, and gift wraps from both sides: what an onlooker can
 * compare between them, and what opening one refuses. Events are signed with fixed keys at a fixed
 * time, but sealing draws random keys, dates and padding, so the tests compare sizes, ranges and
 * tags instead of whole wraps.
 */
import { expect, test } from 'vitest';
import { toHex } from '../crypto/bytes.ts';
import { publicKeyOf } from '../crypto/nostr-keys.ts';
import { signEvent } from '../nostr/event.ts';
import { verifyEventUncached } from '../nostr/event-verifier.ts';
import { deriveRoom } from '../room/room-keys.ts';
import { deadDropKey, deriveDropKey } from './drop-keys.ts';
import { GiftWrapTooLongError, openGiftWrap, sealDecoyGiftWrap, sealGiftWrap } from './padded-wrap.ts';

const T = 1_767_225_600;
const rep = (byte: number) => new Uint8Array(32).fill(byte);
const { roomId, roomKey } = deriveRoom(Uint8Array.from({ length: 32 }, (_, index) => index));

const eventOf = (length: number) =>
  signEvent({ kind: 1460, created_at: T, tags: [['d', roomId]], content: 'a'.repeat(length) }, rep(2));

test('drop keys are the same on every device', () => {
  const material = deadDropKey(roomKey);
  expect(toHex(material)).toBe(`10abdbc605a0fcd4fb4ff32bdb44a1406bc9436a88e87b210829c6cba7341f986a${'00'.repeat(32)}`);
  // 490_896 is T / 3600, so the key belongs to the hour that begins at T.
  const { publicKey, secretKey } = deriveDropKey(material, 490_896, publicKeyOf(rep(3)));
  expect(publicKey).toBe('444f82bb32109688007e346482b5c9b523f333f499f873a55e60f2bee07c9b54');
  expect(publicKeyOf(secretKey)).toBe(publicKey);
});

test('a full wrap, a nearly empty one and a decoy look the same', () => {
  const recipient = publicKeyOf(rep(3));
  const largest = eventOf(336);
  const full = sealGiftWrap(largest, recipient, { now: T, ttlSeconds: 60 });
  const wraps = [
    full,
    sealGiftWrap(eventOf(1), recipient, { now: T, ttlSeconds: 60 }),
    sealDecoyGiftWrap(1460, { now: T, ttlSeconds: 60 }),
  ];
  for (const wrap of wraps) {
    // NIP-44 turns the 768 bytes into 835 (1 version, 32 nonce, 2 length, 768 text, 32 MAC), and
    // base64 makes 279 * 4 = 1116 characters of them.
    expect(wrap.content).toHaveLength(1116);
    // The random fraction stays below 1, so at most 172_799 seconds are taken off.
    expect(wrap.created_at).toBeGreaterThan(T - 172_800);
    expect(wrap.created_at).toBeLessThanOrEqual(T);
    expect(wrap.tags).toEqual([
      ['p', expect.stringMatching(/^[0-9a-f]{64}$/)],
      ['expiration', String(wrap.created_at + 60)],
    ]);
    expect(verifyEventUncached(wrap)).toBe(true);
  }
  expect(new Set(wraps.map(({ pubkey }) => pubkey)).size).toBe(3);
  expect(openGiftWrap(full, rep(3))).toEqual(largest);
  // 336 letters fill the bucket of 768 bytes exactly, and one more letter makes 769.
  expect(() => sealGiftWrap(eventOf(337), recipient, { now: T })).toThrow(new GiftWrapTooLongError(769, 768));
});

test('nothing is read from a wrap whose event its author did not sign', () => {
  // The id and signature still belong to the old content. Sealing does not verify them, so the
  // wrap is made and opening has to refuse it.
  const forged = { ...eventOf(5), content: 'forged' };
  const wrap = sealGiftWrap(forged, publicKeyOf(rep(3)), { now: T });
  expect(() => openGiftWrap(wrap, rep(3))).toThrow('bad inner signature');
  expect(() => openGiftWrap(wrap, rep(4))).toThrow('invalid MAC');
  // The kind is checked before anything is decrypted, so even the right key does not help.
  expect(() => openGiftWrap({ ...wrap, kind: 1 }, rep(3))).toThrow('not a gift wrap');
});
