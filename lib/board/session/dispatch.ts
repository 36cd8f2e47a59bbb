import type { BoardCommand } from '../commands.ts';
import { addActivity } from '../document/card-details.ts';
import { runBoardCommand } from '../document/run-command.ts';
import type { ActivityNote, BoardChange } from '../ports.ts';
import { WriterFenceError } from './errors.ts';
import type { BoardFacts } from './load-document.ts';

/** A command with its line in the card's history, as one edit. */
export function commandChange(command: BoardCommand, note: ActivityNote | undefined, facts: BoardFacts): BoardChange {
  const line = isOnRecord(note, facts) ? note : undefined;
  return (board) =>
    board.doc.transact(() => {
      const made = runBoardCommand(board, command);
      const card = line?.recordId ?? made;
      if (line && card && board.records.has(card)) addActivity(board, card, line.authorPubkey, line.text);
      return made;
    });
}

/**
 * Whether the line belongs into the history. No one writes there in another person's name. A board that only this device has may have no
 * person yet.
 */
function isOnRecord(note: ActivityNote | undefined, { localOnly, person }: BoardFacts): boolean {
  if (!note || (localOnly && !person)) return false;
  if (note.authorPubkey !== person) throw new WriterFenceError();
  return true;
}
