import { expect, test } from 'vitest';
import { normaliseRecoveryKey } from './recovery-key.ts';

const HEX = '000102030405060708090a0b0c0d0e0f101112131415161718191a1b1c1d1e1f';
const SHORT = 'pwk1_AAECAwQFBgcICQoLDA0ODxAREhMUFRYXGBkaGxwdHh8';

test('a recovery key has two forms, and each key one text in the shorter', () => {
  expect([SHORT, ` ${HEX.toUpperCase()}\n`].map(normaliseRecoveryKey)).toEqual([HEX, HEX]);
  expect(() => normaliseRecoveryKey(SHORT.replace(/8$/, '9'))).toThrow('The recovery key is not canonical base64url.');
  expect(() => normaliseRecoveryKey(`${SHORT}=`)).toThrow('The recovery key is not a Pellowick key.');
});
