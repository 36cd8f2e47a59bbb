import { expect, test } from 'vitest';
import { ANN, createSeededBoard } from '../../../lib/board/document/board-fixture.ts';
import { addComment } from '../../../lib/board/document/card-details.ts';
import { createRecord } from '../../../lib/board/document/cards.ts';
import { createBoardReader } from '../../../lib/board/document/read-board.ts';
import { tooLargeText } from './size-part.ts';

test('the keeper reads which cards fill a board, with all that is on them', () => {
  const board = createSeededBoard();
  const add = (title: string, size: number) =>
    addComment(board, createRecord(board, { title, status: 'todo' }), ANN, 'x'.repeat(size));
  for (const [title, size] of [
    ['Tea', 10],
    ['Novel', 5_000],
    ['Diary', 9_000],
    ['x'.repeat(7_000), 1],
  ] as const) {
    add(title, size);
  }
  const { records } = createBoardReader()(board);
  expect(tooLargeText(records)).toContain(`“Diary”, “${'x'.repeat(40)}…”, “Novel”.`);
});
