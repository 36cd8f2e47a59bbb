import { expect, test } from 'vitest';
import { deriveRolePair, wordsCode } from './check-codes.ts';

const bytes = Uint8Array.from({ length: 32 }, (_, index) => index);

test('two bytes are a word, and a pair of roles has words of its own', () => {
  expect(wordsCode(new Uint8Array([8, 0, 255, 255]), 2)).toBe('abacus zoom');
  expect(wordsCode(bytes, 6)).toBe('above double lucky ruler acorn drama');
  expect([...deriveRolePair(bytes, 'door', ['host', 'guest'], 3)]).toEqual([
    ['host', 'angle recorder seafood'],
    ['guest', 'rustic sapling beverage'],
  ]);
});
