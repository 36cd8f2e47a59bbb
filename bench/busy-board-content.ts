import { type BoardDocument, openBoardDocument } from '../lib/board/document/board-document.ts';
import { addColumn } from '../lib/board/document/columns.ts';
import { runBoardCommand } from '../lib/board/document/run-command.ts';
import { systemClock } from '../lib/flow/clock.ts';

const LISTS = 10;

/** Every list has as many of them. */
export function createBoardOf(cards: number): BoardDocument {
  const board = openBoardDocument(systemClock);
  board.doc.transact(() => {
    const lists = Array.from({ length: LISTS }, (_, index) => addColumn(board, `List ${index}`));
    for (let index = 0; index < cards; index++) {
      const status = lists[index % LISTS] as string;
      runBoardCommand(board, {
        type: 'createRecord',
        input: { status, title: `Card ${index} of those on this board` },
      });
    }
  });
  return board;
}
