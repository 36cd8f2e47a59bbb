/*
 * Checks NIP-44 encryption against known values, both with the conversation key and with the keys
 * of a single payload. Fixed nonces make the payloads repeatable.
 */
import { expect, it } from 'vitest';
import { fromHex, toHex } from './bytes.ts';
import { conversationKey, decryptNip44, decryptWithMessageKeys, encryptNip44, messageKeys } from './nip44.ts';
import { publicKeyOf } from './nostr-keys.ts';

/**
 * The secret keys 1 and 2, each as 32 big-endian bytes.
 */
const [one, two] = ['01', '02'].map((digit) => fromHex(digit.padStart(64, '0'))) as [Uint8Array, Uint8Array];

/** The first vector of the standard. */
it('encrypts as the standard says, the same from either side', () => {
  const key = conversationKey(one, publicKeyOf(two));
  expect(toHex(key)).toBe('c41c775356fd92eadc63ff5a0dc1da211b268cbea22316767095b2871ea1412d');
  expect(conversationKey(two, publicKeyOf(one))).toEqual(key);
  const payload =
    'AgAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAABee0G5VSK0/9YypIObAtDKfYEAjD35uVkHyB0F4DwrcNaCXlCWZKaArsGrY6M9wnuTMxWfp1RTN9Xga8no+kF5Vsb';
  // The first secret key also serves as the nonce, since both have 32 bytes.
  expect(encryptNip44('a', key, one)).toBe(payload);
  expect(decryptNip44(payload, key)).toBe('a');
  expect(() => decryptNip44(payload, two)).toThrow();
  // Changes one character just behind the nonce, in the sealed part, so the MAC no longer fits.
  expect(() => decryptNip44(payload.replace('ee0', 'ee1'), key)).toThrow();
});

it('opens one payload alone with the keys that the standard derives for it', () => {
  // from the vectors of the standard
  const nonce = fromHex('e1e6f880560d6d149ed83dcc7e5861ee62a5ee051f7fde9975fe5d25d2a02d72');
  const key = fromHex('a1a3d60f3470a8612633924e91febf96dc5366ce130f658b1f0fc652c20b3b54');
  const payload = encryptNip44('Äpfel', key, nonce);
  const keys = messageKeys(payload, key);
  // The 76 bytes in their order: 32 for the cipher key, 12 for its nonce and 32 for the MAC key.
  expect(toHex(keys)).toBe(
    'f145f3bed47cb70dbeaac07f3a3fe683e822b3715edb7c4fe310829014ce7d76' +
      'c4ad129bb01180c0933a160c' +
      '027c1db445f05e2eee864a0975b0ddef5b7110583c8c192de3732571ca5838c4',
  );
  expect(decryptWithMessageKeys(payload, keys)).toBe('Äpfel');
  // Same text and conversation key, but a fresh random nonce, hence other message keys.
  expect(() => decryptWithMessageKeys(encryptNip44('Äpfel', key), keys)).toThrow('invalid MAC');
  // The first 44 bytes leave the MAC key empty.
  expect(() => decryptWithMessageKeys(payload, keys.subarray(0, 44))).toThrow();
});
