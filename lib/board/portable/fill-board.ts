import type { BoardDocument } from '../document/board-document.ts';
import { addComment, checklistAdd, checklistToggle } from '../document/card-details.ts';
import { archiveRecord, createRecord, updateRecordFields } from '../document/cards.ts';
import { addColumn, archiveColumn } from '../document/columns.ts';
import { addLabel, archiveLabel } from '../document/labels.ts';
import { addBoardView, initMeta } from '../document/meta.ts';
import { byOrder } from '../document/order-keys.ts';
import type { PortableCard } from './format.ts';
import type { ImportRequest } from './import-request.ts';

type Imported = Pick<ImportRequest, 'boardId' | 'person' | 'source' | 'mappings' | 'assignedToMe'>;

const FILES =
  '[Imported file metadata; original shared references are not restored. Any restored bundle contents are kept separately on this device.]';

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
  for (const [index, comment] of commentsOf(card, source.board.id).entries()) {
    addComment(board, id, person, comment, createdAt + index);
  }
}

function newId(ids: Readonly<Record<string, string>>, id: string): string {
  const mapped = ids[id];
  if (mapped === undefined) throw new Error('Invalid durable import request');
  return mapped;
}

/**
 * Gives a card's history and files as comments. Nothing proves who wrote them, so they come as words of the person who imports them, and
 * say where they are from.
 */
const commentsOf = ({ id, history, files, createdAt, updatedAt }: PortableCard, boardId: string): readonly string[] => [
  ...history
    .toSorted((a, b) => a.at - b.at)
    .map(
      ({ kind, author, at, text }) => `[Imported ${kind}; source author: ${author}; source timestamp: ${at}]\n${text}`,
    ),
  ...(files.length > 0
    ? [[FILES, ...files.map(({ name, size, type }) => `${name} (${size} bytes, ${type})`)].join('\n')]
    : []),
  `[Imported source card: ${boardId}/${id}; source created: ${createdAt}; source updated: ${updatedAt}. Source history is not authenticated.]`,
];
