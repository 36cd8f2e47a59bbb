import { expect, test } from 'vitest';
import type { NostrEvent } from '../../nostr/event.ts';
import { epochKeys, rekeyAfter, SOURCE } from './rekey-fixture.ts';
import { chooseRekeyWinner, judgeRekeyObservations } from './winner.ts';

const parent = epochKeys(0);
const person = (index: number) => index.toString(16).padStart(64, '0');
const people = (count: number) => Array.from({ length: count }, (_, index) => person(index + 1));

const choose = (candidates: readonly NostrEvent[], installedWinnerId?: string) =>
  chooseRekeyWinner({ candidates, source: SOURCE, parent, installedWinnerId });

test('of several new keys for one epoch, the lowest id wins', () => {
  const one = rekeyAfter(parent, { removed: people(16) });
  const higher = rekeyAfter(parent, { above: one });
  const later = [epochKeys(3), epochKeys(1)].map((keys) => rekeyAfter(keys));
  const winner = { status: 'winner', event: one, notice: { epoch: 1, removed: people(16) } };
  for (const order of [
    [higher, one, one, ...later],
    [...later, one, higher],
  ]) {
    expect(choose(order)).toMatchObject(winner);
  }
  expect(choose(later)).toEqual({ status: 'later-only', epochs: [2, 4] });
  expect(choose([])).toEqual({ status: 'none' });

  // once one of them was followed
  expect(choose([higher, one, ...later], higher.id)).toMatchObject(winner);
  expect(choose([higher, one, ...later], one.id)).toEqual({ status: 'none' });
});

test('a key is not followed past one with a lower id that does not open', () => {
  const readable = rekeyAfter(parent);
  const underLostKey = rekeyAfter(epochKeys(0, 50), { below: readable });
  const tooMany = rekeyAfter(parent, { below: readable, removed: people(17) });
  for (const lower of [underLostKey, tooMany]) {
    const stuck = { status: 'unreadable-lower', id: lower.id };
    expect(choose([readable, lower])).toEqual(stuck);
    expect(choose([readable, lower], readable.id)).toEqual(stuck);
    // the way out
    const anew = rekeyAfter(parent, { below: lower });
    expect(choose([readable, lower, anew])).toMatchObject({ status: 'winner', event: anew });
  }
});

test.each([
  ['nothing, when it was followed', [[5, 'w']], null],
  ['nothing, when it has lost', [[3, 'x']], null],
  ['nothing, when it came before this device', [[1, 'a']], null],
  ['a later epoch', [[6, 'z']], 'later-epoch'],
  [
    'a rival of an epoch that was entered',
    [
      [6, 'z'],
      [3, 'a'],
    ],
    'competing-epoch',
  ],
  [
    'a rival of the epoch in which this device joined',
    [
      [3, 'a'],
      [2, 'a'],
      [6, 'z'],
    ],
    'fork-at-checkpoint',
  ],
] as const)('a new key can mean %s', (_what, seen, reason) => {
  const rekeys = seen.map(([epoch, id]) => ({ id, tags: [['epoch', String(epoch)]] }) as unknown as NostrEvent);
  const winners = new Map([2, 3, 4, 5].map((epoch) => [epoch, 'w']));
  const standing = { firstHeldEpoch: 2, currentEpoch: 5, winners };
  expect(judgeRekeyObservations(rekeys, standing)?.reason ?? null).toBe(reason);
});
