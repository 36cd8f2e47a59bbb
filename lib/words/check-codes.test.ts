import { expect, test } from 'vitest';
import { deriveRolePair, hexCode, pinCode, wordsCode } from './check-codes.ts';

const bytes = Uint8Array.from({ length: 32 }, (_, index) => index);

test('two bytes become one word, and each pair of roles has its own words', () => {
  expect(wordsCode(new Uint8Array([8, 0, 255, 255]), 2)).toBe('abacus zoom');
  expect(wordsCode(bytes, 6)).toBe('above double lucky ruler acorn drama');
  expect([...deriveRolePair(bytes, 'door', ['host', 'guest'], 3)]).toEqual([
    ['host', 'angle recorder seafood'],
    ['guest', 'rustic sapling beverage'],
  ]);
});

test('a check can also be a number or digits, and each has its own code', () => {
  expect([pinCode(bytes.subarray(7), 4), pinCode(bytes.subarray(7), 10), hexCode(bytes.subarray(7), 7)]).toEqual([
    '0809',
    '1092785932',
    '0708090',
  ]);
  expect(() => pinCode(bytes.subarray(0, 2), 4)).toThrow('need 3, got 2');
  expect([...deriveRolePair(bytes, 'tea', ['ann', 'ben'], 3).values()]).toEqual([
    'symphony today basement',
    'bungalow engineer tiny',
  ]);
  expect(deriveRolePair(bytes, 'tea', ['ann', 'ben'], 3, 1).get('ann')).not.toBe('symphony today basement');
  expect(() => deriveRolePair(bytes, 'tea', ['ann', 'ann'], 3)).toThrow('distinct');
  expect(() => deriveRolePair(bytes.subarray(0, 15), 'tea', ['ann', 'ben'], 3)).toThrow('got 15');
});
