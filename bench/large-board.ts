/*
 * Builds a Yjs board by running board commands in a fixed pattern, so the same number of edits
 * gives the same mix. One edit in ten creates a card; the others change a title, add to a
 * checklist or comment on an earlier card.
 */
import type * as Y from 'yjs';
import { openBoardDocument } from '../lib/board/document/board-document.ts';
import { addColumn } from '../lib/board/document/columns.ts';
import { runBoardCommand } from '../lib/board/document/run-command.ts';
import { systemClock } from '../lib/flow/clock.ts';

const AUTHOR = 'a'.repeat(64);
const TEXT = 'Some words that somebody wrote on this card, as people do. ';

/** As a board is after so many edits by some people. */
export function createLargeBoard(edits: number): Y.Doc {
  const board = openBoardDocument(systemClock);
  const column = addColumn(board, 'To do');
  const cards: string[] = [];
  for (let index = 0; index < edits; index++) {
    // each device writes under an id of its own
    board.doc.clientID = 1_000_000_007 * (1 + (index % 12));
    // Picks cards in a scattered but repeatable way: edit 11 finds two cards, and 87109 % 2 takes
    // the second. At index 0 there are none and the id is empty, but that edit creates a card and
    // does not use it.
    const id = cards[(index * 7919) % cards.length] ?? '';
    const title = `Card ${index}`;
    if (index % 10 === 0) {
      cards.push(runBoardCommand(board, { type: 'createRecord', input: { status: column, title } }) as string);
    } else if (index % 3 === 0) runBoardCommand(board, { type: 'updateRecordFields', id, patch: { title } });
    else if (index % 3 === 1) runBoardCommand(board, { type: 'checklistAdd', recordId: id, text: TEXT });
    else runBoardCommand(board, { type: 'addComment', recordId: id, authorPubkey: AUTHOR, text: TEXT });
  }
  return board.doc;
}
