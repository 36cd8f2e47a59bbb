/*
 * Builds delivery receipts, opens them again, and also opens a stored one from chat-events.json,
 * which pins the format. The tests share one room, one person key and one device key, and the
 * person's credential for that device lasts twelve hours from T. Times are fixed numbers, so no
 * result depends on the real clock.
 */
import { expect, test } from 'vitest';
import { publicKeyOf } from '../crypto/nostr-keys.ts';
import { type NostrEvent, signEvent, tagValue } from '../nostr/event.ts';
import { KINDS } from '../room/kinds.ts';
import { deriveRoom } from '../room/room-keys.ts';
import { deliveryReceipt } from './chat-events.json';
import { buildDeliveryReceipt, openDeliveryReceipt, type ReceiptSealing, receiptIdHash } from './delivery-receipt.ts';

const T = 1_767_225_600;
const WEEK = 604_800;
const MESSAGE = '000102030405060708090a0b0c0d0e0f';
const { roomId, roomKey } = deriveRoom(Uint8Array.from({ length: 32 }, (_, index) => index));
const stream = { id: roomId, key: roomKey };
const [personSk, deviceSk] = [0x11, 0x22].map((byte) => new Uint8Array(32).fill(byte)) as [Uint8Array, Uint8Array];

const credentialFor = (room: string): NostrEvent => {
  const tags = [
    ['d', room],
    ['device', publicKeyOf(deviceSk)],
    ['expiration', String(T + 43_200)],
  ];
  return signEvent({ kind: KINDS.CREDENTIAL, created_at: T, tags, content: '' }, personSk);
};
const sealing: ReceiptSealing = { roomId, stream, deviceSk, credential: credentialFor(roomId), createdAt: T };
const open = (event: NostrEvent, now = T) => openDeliveryReceipt(event, { roomId, stream, now });

test('a receipt of another device opens from a minute before its time to a week after it', () => {
  expect(receiptIdHash(MESSAGE)).toBe('3a87435aad14d5e5');
  expect(open(deliveryReceipt)).toMatchObject({
    stream: roomId,
    createdAt: T,
    participant: publicKeyOf(personSk),
    device: publicKeyOf(deviceSk),
    credential: { pubkey: publicKeyOf(personSk) },
    agent: false,
    got: ['3a87435aad14d5e5'],
  });
  // At T - 61 the receipt lies 61 seconds ahead, one more than the clocks may differ. The
  // credential ran out after 12 hours, yet the receipt still opens near the end of the week,
  // because the credential is checked for the receipt's own time and not for now.
  expect([-61, -60, WEEK - 1, WEEK + 1].map((later) => open(deliveryReceipt, T + later) !== null)).toEqual([
    false,
    true,
    true,
    false,
  ]);
});

test('a receipt names up to 256 messages, each once, and nothing that identifies its device', () => {
  const ids = Array.from({ length: 256 }, (_, index) => `message ${index}`);
  // The 512 ids shrink to 256 hashes before the limit is checked, so repeats do not count.
  const event = buildDeliveryReceipt([...ids, ...ids], { ...sealing, agent: true, expiresAt: T + 60 });
  expect(open(event)).toMatchObject({ got: ids.map(receiptIdHash), agent: true });
  expect(tagValue(event, 'expiration')).toBe(String(T + 60));
  // Stream and second are the same as above, so only the index gives this receipt another one-time
  // key.
  const next = buildDeliveryReceipt(ids, { ...sealing, index: 1 });
  expect(new Set([event.pubkey, next.pubkey, publicKeyOf(deviceSk), publicKeyOf(personSk)]).size).toBe(4);
  for (const wrong of [[], [...ids, 'one more']]) {
    expect(() => buildDeliveryReceipt(wrong, sealing)).toThrow('a receipt names 1 to 256 messages');
  }
});

test('a receipt is valid only from the device that wrote it, in its own room', () => {
  const event = buildDeliveryReceipt([MESSAGE], sealing);
  // The new outer signature is valid, so the refusal comes from the inner one, which the device
  // made for the one-time key.
  const { kind, created_at, tags, content } = event;
  // another person's event with the same text
  expect(open(signEvent({ kind, created_at, tags, content }, personSk))).toBeNull();
  // Here only the outer signature is wrong.
  expect(open({ ...event, sig: deliveryReceipt.sig })).toBeNull();
  // The stream still matches and the envelope decrypts, but the sealed body names another room.
  expect(openDeliveryReceipt(event, { roomId: 'ab'.repeat(32), stream, now: T })).toBeNull();
  const elsewhere = { ...sealing, credential: credentialFor('ab'.repeat(32)) };
  expect(() => buildDeliveryReceipt([MESSAGE], elsewhere)).toThrow("a receipt carries this device's credential");
});
