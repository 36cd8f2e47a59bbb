import type { BoardCommand, NewCard } from '../commands.ts';
import type { BoardDocument } from './board-document.ts';
import {
  addComment,
  checklistAdd,
  checklistDelete,
  checklistReorder,
  checklistToggle,
  removeAttachment,
} from './card-details.ts';
import {
  archiveRecord,
  createRecord,
  deleteRecord,
  moveRecord,
  removeStarterCards,
  restoreRecord,
  setAssignee,
  setRecordLabel,
  unarchiveRecord,
  updateRecordFields,
} from './cards.ts';
import {
  addColumn,
  archiveColumn,
  archiveColumnWithCards,
  renameColumn,
  reorderColumn,
  setColumnDone,
} from './columns.ts';
import { addLabel, archiveLabel, listLabels, updateLabel } from './labels.ts';
import { setMemberName, setName } from './meta.ts';
import { nextLabelColour } from './papers.ts';
import { redo, undo } from './undo.ts';

type CommandOf<Type, Command = BoardCommand> = Command extends { readonly type: infer Types }
  ? Type extends Types
    ? Command
    : never
  : never;

type Commands = {
  readonly [Type in BoardCommand['type']]: (board: BoardDocument, command: CommandOf<Type>) => unknown;
};

const COMMANDS: Commands = {
  setName: (board, { name }) => setName(board, name),
  setMemberName: (board, { pubkey, name }) => setMemberName(board, pubkey, name),
  removeStarterCards,
  undo,
  redo,
  addColumn: (board, { name, options }) => addColumn(board, name, options),
  renameColumn: (board, { id, name }) => renameColumn(board, id, name),
  reorderColumn: (board, { id, before, after }) => reorderColumn(board, id, { before, after }),
  setColumnDone: (board, { id, isDone }) => setColumnDone(board, id, isDone),
  archiveColumn: (board, { id }) => archiveColumn(board, id),
  archiveColumnWithCards: (board, { id }) => archiveColumnWithCards(board, id),
  addLabel: (board, { name, color }) => addLabel(board, name, color),
  updateLabel: (board, { id, name, color }) => updateLabel(board, id, name, color),
  archiveLabel: (board, { id }) => archiveLabel(board, id),
  createRecord: (board, { input }) => createRecord(board, input),
  quickCreateRecord: (board, { input, newLabels }) => quickCreateRecord(board, input, newLabels),
  updateRecordFields: (board, { id, patch }) => updateRecordFields(board, id, patch),
  moveRecord: (board, { id, toColumn, before, after }) => moveRecord(board, id, toColumn, { before, after }),
  archiveRecord: (board, { id }) => archiveRecord(board, id),
  unarchiveRecord: (board, { id }) => unarchiveRecord(board, id),
  restoreRecord: (board, { id }) => restoreRecord(board, id),
  deleteRecord: (board, { id }) => deleteRecord(board, id),
  addAssignee: (board, { id, pubkey }) => setAssignee(board, id, pubkey, true),
  removeAssignee: (board, { id, pubkey }) => setAssignee(board, id, pubkey, false),
  addRecordLabel: (board, { id, labelId }) => setRecordLabel(board, id, labelId, true),
  removeRecordLabel: (board, { id, labelId }) => setRecordLabel(board, id, labelId, false),
  checklistAdd: (board, command) => checklistAdd(board, command.recordId, command.text, command),
  checklistToggle: (board, { recordId, itemId }) => checklistToggle(board, recordId, itemId),
  checklistReorder: (board, { recordId, itemId, before, after }) =>
    checklistReorder(board, recordId, itemId, { before, after }),
  checklistDelete: (board, { recordId, itemId }) => checklistDelete(board, recordId, itemId),
  addComment: (board, { recordId, authorPubkey, text }) => addComment(board, recordId, authorPubkey, text),
  removeAttachment: (board, { recordId, id }) => removeAttachment(board, recordId, id),
};

/** Gives the id of what the command made. Throws before anything is written. */
export function runBoardCommand(board: BoardDocument, command: BoardCommand): string | undefined {
  if (!Object.hasOwn(COMMANDS, command.type)) throw new Error(`unknown board command: ${command.type}`);
  const run = COMMANDS[command.type] as (board: BoardDocument, command: BoardCommand) => string | undefined;
  return run(board, command);
}

/** A card with labels that were named while it was written. */
function quickCreateRecord(board: BoardDocument, input: NewCard, newLabels: readonly string[]): string {
  return board.doc.transact(() => {
    const labels = new Set(input.labels);
    for (const name of newLabels) {
      const live = listLabels(board).filter(({ archived }) => !archived);
      const known = live.find((label) => label.name.toLowerCase() === name.toLowerCase());
      labels.add(known?.id ?? addLabel(board, name, nextLabelColour(live)));
    }
    return createRecord(board, { ...input, labels: Array.from(labels) });
  });
}
