/*
 * Checks how a place for a moved card is stepped, named by its neighbours and found again after
 * others have changed the board, and three helpers for dragging: where a card falls, how fast a
 * list scrolls, and when a rest counts. Places count the cards above them, so a column of three
 * cards has the places 0 to 3.
 */
import { describe, expect, test } from 'vitest';
import type { CardSnapshot } from '../../../../lib/board/view.ts';
import { createDwell, edgeSpeed, indexAt } from './drop-target.ts';
import { moveDestination, positionOf, slotAt, stepPosition } from './positions.ts';

const column = (id: string, cards: string) => ({
  id,
  name: id,
  cards: [...cards].map((card) => ({ id: card }) as CardSnapshot),
});
const board = [column('todo', 'abc'), column('doing', ''), column('done', 'd')];

test.each([
  ['ArrowDown', [0, 2], [0, 3]],
  ['ArrowDown', [0, 3], [0, 3]],
  ['ArrowUp', [0, 0], [0, 0]],
  ['ArrowLeft', [0, 1], [0, 1]],
  ['ArrowRight', [0, 3], [1, 0]],
  ['ArrowRight', [2, 1], [2, 1]],
] as const)('%s leads from %j to %j', (key, [from, above], [to, below]) => {
  expect(stepPosition(board, { column: from, index: above }, key)).toEqual({ column: to, index: below });
});

test('a place has neighbours, and there is none beyond the ends', () => {
  expect(moveDestination(board, { column: 0, index: 3 })).toEqual({ columnId: 'todo', before: 'c', after: null });
  expect(moveDestination(board, { column: 1, index: 0 })).toEqual({ columnId: 'doing', before: null, after: null });
  for (const position of [
    { column: 0, index: 4 },
    { column: 0, index: -1 },
    { column: 3, index: 0 },
  ]) {
    expect(() => moveDestination(board, position)).toThrow('Invalid move destination');
  }
});

// The slot keeps a, b and the index 1. Of the places beside a and b, the one nearer to 1 wins: in
// "bca" these are 3 and 0, so it is 0.
describe('while a card is held between a and b', () => {
  test.each([
    ['others come above', 'xyabc', 3],
    ['one comes between', 'axbc', 1],
    ['a goes to the end', 'bca', 0],
    ['b goes', 'ac', 1],
    ['both go', 'c', 1],
    ['all go', '', 0],
  ])('%s', (_, cards, index) => {
    const slot = slotAt(board, { column: 0, index: 1 });
    // The column in front shows that the slot follows the column's id, not its number.
    expect(positionOf([column('new', ''), column('todo', cards)], slot)).toEqual({ column: 1, index });
    expect(positionOf([column('new', cards)], slot)).toBeNull();
  });
});

test('a card falls below those whose middle it has passed', () => {
  const middles = [10, 30, 50];
  const falls = (height: number) => indexAt(middles.length, (index) => middles[index] as number, height);
  // A middle counts as passed at its exact height: 10 gives 1, and 9 still gives 0.
  expect([-5, 9, 10, 49, 50, 900].map(falls)).toEqual([0, 0, 1, 2, 3, 3]);
});

test('a list scrolls faster towards its edges, and not at all beyond', () => {
  expect([99, 100, 128, 300, 472, 500, 501].map((at) => edgeSpeed(at, 100, 500))).toEqual([
    0, -900, -450, 0, 450, 900, 0,
  ]);
});

test('resting on a target is told once, until the card has been elsewhere', () => {
  // All calls below share this one state, so their order and rising times matter: b counts afresh
  // from 1600 because null came between.
  const rests = createDwell(400);
  const told = (on: string | null, ...times: number[]) => times.map((now) => rests(on, now));
  expect(told('a', 0, 399, 400, 900)).toEqual([false, false, true, false]);
  expect(told('b', 1000, 1400)).toEqual([false, true]);
  expect(told(null, 1500)).toEqual([false]);
  expect(told('b', 1600, 1900, 2000)).toEqual([false, false, true]);
});
