import { expect, it } from 'vitest';
import { fromHex, toHex } from './bytes.ts';
import { conversationKey, decryptNip44, encryptNip44 } from './nip44.ts';
import { publicKeyOf } from './nostr-keys.ts';

const [one, two] = ['01', '02'].map((digit) => fromHex(digit.padStart(64, '0'))) as [Uint8Array, Uint8Array];

/** The first vector of the standard. */
it('encrypts as the standard says, the same from either side', () => {
  const key = conversationKey(one, publicKeyOf(two));
  expect(toHex(key)).toBe('c41c775356fd92eadc63ff5a0dc1da211b268cbea22316767095b2871ea1412d');
  expect(conversationKey(two, publicKeyOf(one))).toEqual(key);
  const payload =
    'AgAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAABee0G5VSK0/9YypIObAtDKfYEAjD35uVkHyB0F4DwrcNaCXlCWZKaArsGrY6M9wnuTMxWfp1RTN9Xga8no+kF5Vsb';
  expect(encryptNip44('a', key, one)).toBe(payload);
  expect(decryptNip44(payload, key)).toBe('a');
  expect(() => decryptNip44(payload, two)).toThrow();
  expect(() => decryptNip44(payload.replace('ee0', 'ee1'), key)).toThrow();
});
