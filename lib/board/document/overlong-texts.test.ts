import { expect, test } from 'vitest';
import * as Y from 'yjs';
import { openBoardDocument } from './board-document.ts';
import { addComment, checklistAdd } from './card-details.ts';
import { createRecord, requireRecord } from './cards.ts';
import { overlongTexts } from './overlong-texts.ts';
import { roomBoardSeed } from './room-seed.ts';
import { requireEntry, type SharedMap, write } from './shared-map.ts';

const LONG = 'x'.repeat(70_000);

function createBoard() {
  const board = openBoardDocument({ nowMs: () => 0 });
  Y.applyUpdate(board.doc, roomBoardSeed());
  const card = requireRecord(board, createRecord(board, { title: LONG, status: 'todo' }));
  return { ...board, card };
}

test('finds long texts where no screen shows them, and an empty text over each makes the board small again', () => {
  const board = createBoard();
  const { meta, views, columns, labels, records, card } = board;
  const deep: SharedMap = new Y.Map();
  write(card, 'drawing', deep);
  const hidden: readonly (readonly [SharedMap, string, unknown?])[] = [
    [meta, 'x'],
    [meta, 'createdAt'],
    [meta, `memberName:${'a'.repeat(64)}`],
    [views, 'x'],
    [requireEntry(views, 'board', 'view'), 'name'],
    [columns, 'x'],
    [labels, 'x'],
    [records, 'x'],
    [card, 'x'],
    [card, 'constructor'],
    [card, 'list', Array(70).fill('x'.repeat(1000))],
    [card.get('labels') as SharedMap, 'x'],
    [card.get('activity') as SharedMap, 'x', { id: 'x', text: 'Tea', more: LONG }],
    [deep, 'x'],
  ];
  for (const [map, key, value = LONG] of hidden) write(map, key, value);
  const found = overlongTexts(board.doc);
  const isFound = ([map, key]: (typeof hidden)[number]) => found.some((each) => each.map === map && each.key === key);
  expect(hidden.filter((each) => !isFound(each)).map(([, key]) => key)).toEqual([]);
  expect(found).toHaveLength(hidden.length);
  for (const { map, key } of found) write(map, key, '');
  expect(overlongTexts(board.doc)).toEqual([]);
  // the card's title stays
  expect(Y.encodeStateAsUpdate(board.doc).length).toBeLessThan(LONG.length + 3000);
});

test('leaves what members see, and short texts of later programs', () => {
  const board = createBoard();
  const { meta, columns, card, doc } = board;
  const id = card.get('id') as string;
  write(meta, 'name', LONG);
  write(requireEntry(columns, 'todo', 'column'), 'name', LONG);
  for (const field of ['description', 'status', 'order']) write(card, field, LONG);
  addComment(board, id, 'a'.repeat(64), LONG);
  checklistAdd(board, id, LONG, {});
  write(card, 'drawing', 'x'.repeat(60_000));
  expect(overlongTexts(doc)).toEqual([]);
});
