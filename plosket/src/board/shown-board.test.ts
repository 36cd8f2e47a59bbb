import { expect, test } from 'vitest';
import type { BoardView, CardSnapshot } from '../../../lib/board/view.ts';
import { createBoardShower } from './shown-board.ts';

const column = (id: string, order: string) => ({ id, name: id, order, isDone: false, archived: false });
const card = (id: string, status: string, order: string, more: Partial<CardSnapshot> = {}) =>
  ({ id, status, order, title: id, archived: false, assignees: [], ...more }) as unknown as CardSnapshot;

function createBoard() {
  const show = createBoardShower();
  const columns = [column('done', '2'), column('todo', '1')];
  return (records: readonly CardSnapshot[], isShown?: (card: CardSnapshot) => boolean) => {
    const view = { columns, records, labels: [], memberNames: {}, status: 'saved' } as unknown as BoardView;
    const shown = show({ view, known: [], today: '2027-01-01', openCardId: null, ...(isShown && { isShown }) });
    const cards = shown.lists.map((list) => `${list.id}: ${list.cards.map(({ title }) => title).join(' ')}`);
    return { ...shown, cards };
  };
}

test('a list stays the same object until one of its own cards has changed', () => {
  const show = createBoard();
  // The names are ids and titles at once. Milk has order 3 and tea 5, so milk comes first although
  // tea is given first.
  const [tea, milk, cake] = [card('tea', 'todo', '5'), card('milk', 'todo', '3'), card('cake', 'done', '1')];
  const first = show([tea, milk, cake]);
  expect(first.cards).toEqual(['todo: milk tea', 'done: cake']);
  // The same id in a new object. Its order of 1 now puts it before milk with 3.
  const green = card('tea', 'todo', '1', { title: 'green', assignees: ['ann'] });
  const second = show([green, milk, cake]);
  expect(second.cards).toEqual(['todo: green milk', 'done: cake']);
  expect(second.members.map(({ pubkey }) => pubkey)).toEqual(['ann']);
  // toBe compares identity: equal content in a new object would fail.
  expect(second.lists[1]).toBe(first.lists[1]);

  // a card that is gone moves up those behind it
  const third = show([milk, cake]);
  // Without the first card, the others stand one place earlier, so a comparison by place takes
  // them all for changed. The "done" list must still come out as the same object, as its content
  // is the same.
  expect([third.cards, third.members]).toEqual([['todo: milk', 'done: cake'], []]);
  expect(third.lists[1]).toBe(first.lists[1]);
  const moved = card('milk', 'done', '0');
  expect(show([moved, cake]).cards).toEqual(['todo: ', 'done: milk cake']);
  expect(show([card('milk', 'done', '0', { archived: true }), cake]).cards).toEqual(['todo: ', 'done: cake']);
});

test('cards that a filter hides are there again without it', () => {
  const show = createBoard();
  const records = [card('tea', 'todo', '1'), card('milk', 'todo', '2')];
  const all = show(records);
  // The second call follows a filter that hid milk, so milk has to be found again among all
  // records.
  const only = (title: string) => show(records, (each) => each.title === title).cards;
  expect([only('tea'), only('milk')]).toEqual([
    ['todo: tea', 'done: '],
    ['todo: milk', 'done: '],
  ]);
  // The records are the same array as before, so nothing seems to have changed. The cards return
  // only because the shower knows that the last call had a filter.
  expect(show(records).cards).toEqual(all.cards);
});
