/*
 * Checks which proved boxes are offered for an account's history and on whose authority, with
 * `isOwn` false where a stranger merely names the account.
 */
import { expect, test } from 'vitest';
import { migrationBoxes } from './migration-boxes.ts';

const [ANN, BEN, MALLORY, ONE, TWO] = ['a', 'b', 'c', '1', '2'].map((digit) => digit.repeat(64)) as [
  string,
  string,
  string,
  string,
  string,
];

test.each([
  ['her own', ANN, { master: ANN, stash: BEN }, { authority: 'master', isOwn: true }],
  ['one that she has put on her card', ANN, { master: BEN, stash: ANN }, { authority: 'stash', isOwn: true }],
  ['one that only says so', MALLORY, { master: MALLORY, stash: ANN }, { authority: 'stash', isOwn: false }],
])('Ann’s history may go to %s', (_which, contact, claim, expected) => {
  // Names the account neither as master nor as stash, so it must be missing from the result in
  // every case.
  const others = { node: ONE, contact: BEN, claim: { master: BEN, stash: null }, validUntil: 9 };
  const found = migrationBoxes(ANN, [{ node: TWO, contact, claim, validUntil: 9 }, others]);
  expect(found).toEqual([{ node: TWO, contact, validUntil: 9, ...expected }]);
});
