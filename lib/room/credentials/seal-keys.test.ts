/*
 * Checks that the sealing side and the opening side settle on the same key, and which key that is
 * when a credential or an event names it badly. The credentials are bare events that carry only
 * the tags under test, because the choice of a key verifies no signature.
 */
import { expect, it } from 'vitest';
import { signEvent } from '../../nostr/event.ts';
import { generateDeviceKeys } from './local-identity.ts';
import { decryptFromSender, deviceRecipientKey, encryptToDevice, eventSender } from './seal-keys.ts';

const sender = generateDeviceKeys();
const device = generateDeviceKeys();
const seal = generateDeviceKeys();
const older = generateDeviceKeys();
const oneTime = generateDeviceKeys();
const eventWith = (...tags: string[][]) =>
  signEvent({ kind: 20460, created_at: 1, tags, content: '' }, sender.secretKey);
const ofDevice = ['device', device.pubkey];
const sealTag = ['seal', seal.pubkey.toUpperCase()];

it('a copy that was sealed for the seal key opens with that key alone', () => {
  const payload = encryptToDevice('the next key', sender.secretKey, device.pubkey, eventWith(ofDevice, sealTag));
  const open = (seals: Uint8Array[]) => decryptFromSender(payload, sender.pubkey, device.secretKey, seals);
  // The older key fails first, and the loop must go on to the next one.
  expect(open([older.secretKey, seal.secretKey])).toBe('the next key');
  // When no seal key fits, the device key is tried last, and its error is the one that is thrown.
  expect(() => open([older.secretKey])).toThrow();
});

it('a copy that was sealed for the device key opens although the device has seal keys', () => {
  // Without a credential the copy is sealed for the device key. Opening fails with the seal key
  // and then falls back to the device key.
  const payload = encryptToDevice('the next key', sender.secretKey, device.pubkey);
  expect(decryptFromSender(payload, sender.pubkey, device.secretKey, [seal.secretKey])).toBe('the next key');
});

// A credential that cannot be used leads back to the device key and not to an error. Two seal tags
// are refused even when they name the same key.
it.each([
  ['its credential', [ofDevice, sealTag], seal.pubkey],
  ['a credential without seal', [ofDevice], device.pubkey],
  ['two seals', [ofDevice, sealTag, sealTag], device.pubkey],
  ['a seal off the curve', [ofDevice, ['seal', 'ff'.repeat(32)]], device.pubkey],
  ["another device's credential", [['device', older.pubkey], sealTag], device.pubkey],
])('copies are sealed for the right key: %s', (_name, tags, key) => {
  expect(deviceRecipientKey(device.pubkey.toUpperCase(), eventWith(...tags))).toBe(key);
});

it('the event names the sender of its copies once or not at all', () => {
  const from = ['from', oneTime.pubkey];
  expect(eventSender(eventWith())).toBe(sender.pubkey);
  expect(eventSender(eventWith(from))).toBe(oneTime.pubkey);
  // A repeated sender tag gives null even if both name the same key. Here nothing falls back to
  // the signer's key.
  expect(eventSender(eventWith(from, from))).toBeNull();
  expect(eventSender(eventWith(['from', 'nobody']))).toBeNull();
});
