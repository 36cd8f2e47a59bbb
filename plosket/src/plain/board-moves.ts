import type { BoardCommand, Place } from '../../../lib/board/commands.ts';
import type { BoardView, CardSnapshot, ColumnSnapshot } from '../../../lib/board/view.ts';

export type ShownList = ColumnSnapshot & { readonly cards: readonly CardSnapshot[] };

type Ordered = { readonly id: string; readonly order: string };

const byOrder = (a: Ordered, b: Ordered) => (a.order === b.order ? compare(a.id, b.id) : compare(a.order, b.order));
const compare = (a: string, b: string) => (a < b ? -1 : 1);

/** The board's lists with their cards, as they stand on screen. */
export function shownLists({ columns, records }: Pick<BoardView, 'columns' | 'records'>): readonly ShownList[] {
  const cards = Map.groupBy(
    records.filter(({ archived }) => !archived),
    ({ status }) => status,
  );
  return columns
    .filter(({ archived }) => !archived)
    .sort(byOrder)
    .map((column) => ({ ...column, cards: (cards.get(column.id) ?? []).sort(byOrder) }));
}

/** One place on in its row, or back. Null at the end. */
export function placeBeside(row: readonly Ordered[], id: string, step: 1 | -1): Place | null {
  const others = row.filter((each) => each.id !== id);
  const place = row.findIndex((each) => each.id === id) + step;
  if (place < 0 || place > others.length) return null;
  return { before: others[place - 1]?.id ?? null, after: others[place]?.id ?? null };
}

/** Takes a list away with its cards. The last one can only go when it is empty. */
export const removeList = ({ id, cards }: ShownList): BoardCommand => ({
  type: cards.length > 0 ? 'archiveColumnWithCards' : 'archiveColumn',
  id,
});
