import type { BoardDocument } from '../document/board-document.ts';
import { addComment, checklistAdd, checklistToggle } from '../document/card-details.ts';
import { archiveRecord, createRecord, updateRecordFields } from '../document/cards.ts';
import { addColumn, archiveColumn } from '../document/columns.ts';
import { addLabel, archiveLabel } from '../document/labels.ts';
import { addBoardView, initMeta } from '../document/meta.ts';
import { byOrder } from '../document/order-keys.ts';
import type { PortableBoardExport, PortableCard } from './format.ts';
import type { ImportRequest } from './import-request.ts';
import { writeImportedComments } from './imported-comments.ts';

type Imported = Pick<ImportRequest, 'boardId' | 'person' | 'source' | 'mappings' | 'assignedToMe'>;

/** Writes an exported board onto a new one, in steps that are small enough to be sent each by itself. */
export function fillBoard(board: BoardDocument, imported: Imported): void {
  const { boardId, source, mappings } = imported;
  initMeta(board, { boardId, name: source.board.name });
  for (const { id, name, isDone } of source.columns.toSorted(byOrder)) {
    addColumn(board, name, { id: newId(mappings.columns, id), isDone });
  }
  for (const { id, name, color } of source.labels) addLabel(board, name, color, newId(mappings.labels, id));
  for (const card of source.cards.toSorted(byOrder)) fillCard(board, card, imported);

  for (const { id, archived } of source.cards) if (archived) archiveRecord(board, newId(mappings.cards, id));
  for (const { id, archived } of source.columns) if (archived) archiveColumn(board, newId(mappings.columns, id));
  for (const { id, archived } of source.labels) if (archived) archiveLabel(board, newId(mappings.labels, id));
  addBoardView(board, 'Board');
}

function fillCard(board: BoardDocument, card: PortableCard, imported: Imported): void {
  const { person, source, mappings, assignedToMe } = imported;
  const { title, description, dueDate, paper } = card;
  const id = createRecord(board, {
    id: newId(mappings.cards, card.id),
    title,
    status: newId(mappings.columns, card.status),
    labels: card.labels.map((label) => newId(mappings.labels, label)),
    dueDate,
    assignees: card.assignees.some((assignee) => assignedToMe.includes(assignee)) ? [person] : [],
  });
  updateRecordFields(board, id, { description, paper });
  for (const { text, done } of card.checklist.toSorted(byOrder)) {
    const item = checklistAdd(board, id, text, {});
    if (done) checklistToggle(board, id, item);
  }
  const createdAt = board.clock.nowMs();
  // comments of one moment would come in any order
  const history = card.history.map((entry) => ({ ...entry, author: withName(entry.author, source.members) }));
  for (const [index, comment] of writeImportedComments({ ...card, history }, source.board.id).entries()) {
    addComment(board, id, person, comment, createdAt + index);
  }
}

/** The new board knows the members of the old one by their keys alone. Exports of other programs write authors in this way, too. */
function withName(author: string, members: PortableBoardExport['members']): string {
  const name = members.find(({ id }) => id === author)?.name;
  return name ? `${name} (${author})` : author;
}

function newId(ids: Readonly<Record<string, string>>, id: string): string {
  const mapped = ids[id];
  if (mapped === undefined) throw new Error('Invalid durable import request');
  return mapped;
}
