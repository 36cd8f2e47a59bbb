/*
 * Checks which neighbours a moved element gets, which card takes the focus after a removal, and
 * which cards count as off the board. Small lists with made-up orders stand in for a board's
 * records.
 */
import { expect, test } from 'vitest';
import type { CardSnapshot } from '../../../lib/board/view.ts';
import { archivedCards, focusAfterRemoval, neighboursBeside } from './neighbours.ts';

const inOrder = (...ids: string[]) => ids.map((id, place) => ({ id, order: `${place + 1}` }));

// Places are counted without the element itself: b moved on by one goes to place 2 of a, c, which
// is after c. A missing id has index -1, and a step of 1 would make that a valid 0, so null must
// come from the index.
test.each([
  ['b', -1, { before: null, after: 'a' }],
  ['b', 1, { before: 'c', after: null }],
  ['a', -1, null],
  ['c', 1, null],
  ['gone', 1, null],
] as const)('%s moves by %i', (id, step, place) => {
  expect(neighboursBeside(inOrder('a', 'b', 'c'), id, step)).toEqual(place);
});

const card = (id: string, status: string, order: string, archived = false) =>
  ({ id, title: id, status, order, archived, updatedAt: Number(order) }) as CardSnapshot;

test('the focus goes to the next card of the column, or the one before', () => {
  // Out of order on purpose: the answer must follow the order keys, and skip the archived b.
  const cards = [card('c', 'todo', '3'), card('a', 'todo', '1'), card('b', 'todo', '2', true), card('d', 'done', '1')];
  expect(focusAfterRemoval(cards, 'a')).toEqual({ columnId: 'todo', cardId: 'c' });
  expect(focusAfterRemoval(cards, 'c')).toEqual({ columnId: 'todo', cardId: 'a' });
  expect(focusAfterRemoval(cards, 'd')).toEqual({ columnId: 'done', cardId: null });
  expect(focusAfterRemoval(cards, 'gone')).toBeNull();
});

test('a card is off the board with its column, too', () => {
  const columns = [
    { id: 'todo', name: 'To do', order: '1', isDone: false, archived: false },
    { id: 'done', name: 'Done', order: '2', isDone: true, archived: true },
  ];
  // c changed last but is still on the board, so it is left out.
  const records = [card('a', 'todo', '1', true), card('b', 'done', '2'), card('c', 'todo', '3')];
  expect(archivedCards({ columns, records }).map(({ id, column }) => [id, column])).toEqual([
    ['b', null],
    ['a', 'To do'],
  ]);
});
