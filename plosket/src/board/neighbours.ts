import type { Place } from '../../../lib/board/commands.ts';
import { byOrder, type Ordered } from '../../../lib/board/document/order-keys.ts';
import type { BoardView, CardSnapshot, ColumnSnapshot } from '../../../lib/board/view.ts';

/** Between whom something stands that comes to this place in a list, counted without itself. */
export const neighboursAt = (others: readonly Ordered[], position: number): Place => ({
  before: others[position - 1]?.id ?? null,
  after: others[position]?.id ?? null,
});

/** The neighbours of an element one place on in its list, or back. Null at the end, and for an element that is gone. */
export function neighboursBeside(list: readonly Ordered[], id: string, step: 1 | -1): Place | null {
  const index = list.findIndex((each) => each.id === id);
  const position = index + step;
  if (index < 0 || position < 0 || position >= list.length) return null;
  return neighboursAt(
    list.filter((each) => each.id !== id),
    position,
  );
}

export type FocusAfterRemoval = { readonly columnId: string; readonly cardId: string | null };

/** Where the focus goes once a card has left its column: to the next one, or the one before. */
export function focusAfterRemoval(cards: readonly CardSnapshot[], cardId: string): FocusAfterRemoval | null {
  const card = cards.find(({ id }) => id === cardId);
  if (!card) return null;
  const column = cards.filter(({ id, status, archived }) => status === card.status && (!archived || id === cardId));
  const place = column.sort(byOrder).indexOf(card);
  return { columnId: card.status, cardId: (column[place + 1] ?? column[place - 1])?.id ?? null };
}

const liveColumn = (columns: readonly ColumnSnapshot[], { status }: CardSnapshot) =>
  columns.find(({ id, archived }) => id === status && !archived);

/** Whether the card is archived, or its column is gone. */
export const isOffBoard = ({ columns }: Pick<BoardView, 'columns'>, card: CardSnapshot): boolean =>
  card.archived || !liveColumn(columns, card);

export type ArchivedCard = Pick<CardSnapshot, 'id' | 'title' | 'updatedAt'> & { readonly column: string | null };

/** The last one changed comes first. */
export const archivedCards = ({ columns, records }: Pick<BoardView, 'columns' | 'records'>): readonly ArchivedCard[] =>
  records
    .filter((card) => isOffBoard({ columns }, card))
    .sort((a, b) => b.updatedAt - a.updatedAt || (a.id < b.id ? -1 : 1))
    .map((card) => ({
      id: card.id,
      title: card.title,
      updatedAt: card.updatedAt,
      column: liveColumn(columns, card)?.name ?? null,
    }));
