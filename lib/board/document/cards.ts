import type { CardPatch, NewCard, Place } from '../commands.ts';
import type { CardSnapshot } from '../view.ts';
import type { BoardDocument } from './board-document.ts';
import { listColumns, requireColumn } from './columns.ts';
import { isPaper } from './papers.ts';
import { isLive, putMoved, roomFor } from './places.ts';
import { readCard } from './read-card.ts';
import {
  collectionOf,
  createSharedMap,
  entriesOf,
  isSharedMap,
  requireEntry,
  type SharedMap,
  write,
} from './shared-map.ts';
import { change, changeForGood, type Put } from './undo.ts';

/** The fields that a patch can change, in the order in which they are written, each with the value that stands for none. */
const PATCH_FIELDS = { description: '', title: '', dueDate: null, paper: null } satisfies CardPatch;

export const requireRecord = ({ records }: BoardDocument, id: string): SharedMap => requireEntry(records, id, 'record');

export function getRecord({ records }: BoardDocument, id: string): CardSnapshot | null {
  const card = records.get(id);
  return isSharedMap(card) ? readCard(id, card) : null;
}

/** All cards, the archived ones included. */
export const listAllRecords = ({ records }: BoardDocument): readonly CardSnapshot[] =>
  entriesOf(records).map(([id, card]) => readCard(id, card));

export function createRecord(board: BoardDocument, input: NewCard): string {
  const { id = crypto.randomUUID(), now = board.clock.nowMs() } = input;
  requireColumn(board, input.status);
  const room = roomFor(liveCardsIn(board, input.status), input);
  change(board, (put) => {
    putMoved(put, board.records, room);
    put(board.records, id, () => buildCard(input, { id, now, order: room.order }));
  });
  return id;
}

/** Deletes a card. This cannot be undone. */
export function deleteRecord(board: BoardDocument, id: string): void {
  requireRecord(board, id);
  changeForGood(board, (put) => put(board.records, id, false));
}

export function updateRecordFields(board: BoardDocument, id: string, patch: CardPatch): void {
  const card = requireRecord(board, id);
  const paper: unknown = patch.paper ?? null;
  if (paper !== null && !isPaper(paper)) throw new Error(`unknown paper: ${paper}`);
  changeCard(board, card, (put) => {
    for (const [field, none] of Object.entries(PATCH_FIELDS)) {
      if (Object.hasOwn(patch, field)) put(card, field, patch[field as keyof CardPatch] ?? none);
    }
  });
}

export function moveRecord(board: BoardDocument, id: string, toColumn: string, place: Place): void {
  requireColumn(board, toColumn);
  const card = requireRecord(board, id);
  const room = roomFor(liveCardsIn(board, toColumn), place);
  changeCard(board, card, (put) => {
    putMoved(put, board.records, room);
    put(card, 'status', toColumn);
    put(card, 'order', room.order);
  });
}

export const archiveRecord = (board: BoardDocument, id: string): void => setArchived(board, id, true);

export const unarchiveRecord = (board: BoardDocument, id: string): void => setArchived(board, id, false);

function setArchived(board: BoardDocument, id: string, archived: boolean): void {
  const card = requireRecord(board, id);
  changeCard(board, card, (put) => put(card, 'archived', archived));
}

/** Brings a card back. One whose column is gone comes to the end of the first column. */
export function restoreRecord(board: BoardDocument, id: string): void {
  const card = requireRecord(board, id);
  const columns = listColumns(board).filter(({ archived }) => !archived);
  if (columns.some((column) => column.id === card.get('status'))) {
    unarchiveRecord(board, id);
    return;
  }
  const [first] = columns;
  if (!first) throw new Error('no live column');
  const room = roomFor(liveCardsIn(board, first.id), {});
  changeCard(board, card, (put) => {
    put(card, 'archived', false);
    put(card, 'status', first.id);
    put(card, 'order', room.order);
  });
}

export const setAssignee = (board: BoardDocument, id: string, pubkey: string, isMember: boolean): void =>
  setMember(board, id, 'assignees', pubkey, isMember);

export const setRecordLabel = (board: BoardDocument, id: string, labelId: string, isMember: boolean): void =>
  setMember(board, id, 'labels', labelId, isMember);

function setMember(
  board: BoardDocument,
  id: string,
  set: 'assignees' | 'labels',
  member: string,
  isMember: boolean,
): void {
  const card = requireRecord(board, id);
  changeCard(board, card, (put) => put(collectionOf(card, set), member, isMember));
}

/** Whether the card is an example that came with a new board. */
export const isStarterCard = (card: SharedMap): boolean => card.get('starter') === true && isLive(card);

export function removeStarterCards(board: BoardDocument): void {
  const cards = entriesOf(board.records).flatMap(([, card]) => (isStarterCard(card) ? [card] : []));
  const now = board.clock.nowMs();
  change(board, (put) => {
    for (const card of cards) {
      put(card, 'archived', true);
      put(card, 'updatedAt', now);
    }
  });
}

/** Runs an operation on a card, and notes the time. */
export const changeCard = (board: BoardDocument, card: SharedMap, run: (put: Put) => void, now = board.clock.nowMs()) =>
  change(board, (put) => {
    run(put);
    put(card, 'updatedAt', now);
  });

const liveCardsIn = (board: BoardDocument, column: string): readonly CardSnapshot[] =>
  listAllRecords(board).filter(({ status, archived }) => status === column && !archived);

function buildCard(input: NewCard, { id, now, order }: { id: string; now: number; order: string }): SharedMap {
  const card = createSharedMap({
    id,
    title: input.title,
    description: '',
    status: input.status,
    order,
    assignees: setOf(input.assignees),
    labels: setOf(input.labels),
    dueDate: input.dueDate ?? null,
    checklist: createSharedMap({}),
    comments: createSharedMap({}),
    attachments: createSharedMap({}),
    // if two members each made this map with their first entry, one entry would be lost
    activity: createSharedMap({}),
    archived: false,
    createdAt: now,
    updatedAt: now,
  });
  if (input.starter) write(card, 'starter', true);
  return card;
}

const setOf = (members: readonly string[] = []): SharedMap =>
  createSharedMap(Object.fromEntries(members.map((member) => [member, true])));
