import { expect, test } from 'vitest';
import * as Y from 'yjs';
import { watchTransactions } from '../document/writes-fixture.ts';
import type { BoardChange } from './board-change.ts';
import { createNewcomersCopy } from './newcomers-copy.ts';

const NOW = 1_800_000_000;
const HOUR = 60 * 60;

/** Writes an entry under each of these ids. */
function changeOf(...ids: readonly number[]): Uint8Array {
  const doc = new Y.Doc();
  doc.transact(() => {
    for (const id of ids) Object.assign(doc, { clientID: id }).getMap('labels').set(`${id}`, 'Tea');
  });
  return Y.encodeStateAsUpdate(doc);
}

const numbers = (from: number, count: number) => Array.from({ length: count }, (_, index) => from + index);

test('the many small changes of one member, some of them sent as whole boards, are read in few transactions', () => {
  const copy = createNewcomersCopy();
  copy.add({ kind: 'snapshot', bytes: changeOf(...numbers(2000, 2000)), at: NOW });
  const small = numbers(100, 1000).map(
    (id): BoardChange => ({ kind: id % 2 ? 'update' : 'snapshot', bytes: changeOf(id), at: NOW + id }),
  );
  const transactions = watchTransactions();
  // the first one comes once more, and all are put in order again
  copy.together([...small, ...small.slice(0, 1)], copy.add);
  expect(copy.read().getMap('labels').size).toBe(3000);
  expect(transactions.filter(({ size }) => size >= 2000).length).toBeLessThan(small.length / 10);
});

test('newcomers find what came up to a day before a whole board that lacks it, and nothing older', () => {
  const copy = createNewcomersCopy();
  for (const [id, hours] of [
    [10, 30],
    [20, 20],
    [30, 0],
  ] as const) {
    copy.add({ kind: id === 30 ? 'snapshot' : 'update', bytes: changeOf(id), at: NOW - hours * HOUR });
  }
  expect([...copy.read().getMap('labels').keys()].sort()).toEqual(['20', '30']);
});
