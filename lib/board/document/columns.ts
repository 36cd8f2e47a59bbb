import type { NewColumn, Place } from '../commands.ts';
import type { ColumnSnapshot } from '../view.ts';
import type { BoardDocument } from './board-document.ts';
import { byOrder } from './order-keys.ts';
import { isLive, orderOf, placesIn, putMoved, roomBetween, roomFor } from './places.ts';
import { createSharedMap, entriesOf, isSharedMap, requireEntry, type SharedMap, textOf } from './shared-map.ts';
import { change } from './undo.ts';

export const requireColumn = ({ columns }: BoardDocument, id: string): SharedMap => requireEntry(columns, id, 'column');

export function addColumn(board: BoardDocument, name: string, options: NewColumn = {}): string {
  const { id = crypto.randomUUID(), isDone = false } = options;
  const room = roomFor(placesIn(board.columns, isLive), options);
  change(board, (put) => {
    putMoved(put, board.columns, room);
    put(board.columns, id, () => createSharedMap({ id, name, order: room.order, isDone, archived: false }));
  });
  return id;
}

export const renameColumn = (board: BoardDocument, id: string, name: string): void => setField(board, id, 'name', name);

export const setColumnDone = (board: BoardDocument, id: string, isDone: boolean): void =>
  setField(board, id, 'isDone', isDone);

/** Archives a column, and leaves its cards as they are. */
export const archiveColumn = (board: BoardDocument, id: string): void => setField(board, id, 'archived', true);

function setField(board: BoardDocument, id: string, field: keyof ColumnSnapshot, value: unknown): void {
  const column = requireColumn(board, id);
  change(board, (put) => put(column, field, value));
}

export function reorderColumn(board: BoardDocument, id: string, place: Place): void {
  const column = requireColumn(board, id);
  for (const neighbour of [place.before, place.after]) {
    if (neighbour !== null) requireColumn(board, neighbour);
  }
  const room = roomBetween(placesIn(board.columns), place);
  change(board, (put) => {
    putMoved(put, board.columns, room);
    put(column, 'order', room.order);
  });
}

export function archiveColumnWithCards(board: BoardDocument, id: string): void {
  const column = requireColumn(board, id);
  const live = placesIn(board.columns, isLive);
  if (live.length === 1 && live[0]?.id === id) throw new Error('last column');
  const updatedAt = board.clock.nowMs();
  change(board, (put) => {
    put(column, 'archived', true);
    for (const [, card] of entriesOf(board.records)) {
      if (card.get('status') !== id || !isLive(card)) continue;
      put(card, 'archived', true);
      put(card, 'updatedAt', updatedAt);
    }
  });
}

/** All columns, the archived ones included. */
export const listColumns = ({ columns }: BoardDocument): readonly ColumnSnapshot[] =>
  entriesOf(columns).map(columnSnapshot).sort(byOrder);

export function getColumn({ columns }: BoardDocument, id: string): ColumnSnapshot | null {
  const column = columns.get(id);
  return isSharedMap(column) ? columnSnapshot([id, column]) : null;
}

const columnSnapshot = ([id, column]: [string, SharedMap]): ColumnSnapshot => ({
  id,
  name: textOf(column, 'name'),
  order: orderOf(column),
  isDone: column.get('isDone') === true,
  archived: !isLive(column),
});
