import type { Place } from '../../../../lib/board/commands.ts';
import type { CardSnapshot } from '../../../../lib/board/view.ts';
import { neighboursAt } from '../neighbours.ts';

/** A column with its cards in their order, but for the one that is moved. */
export type MoveColumn = {
  readonly id: string;
  readonly name: string;
  readonly cards: readonly CardSnapshot[];
};

/** Which of the columns, and how many of its cards lie above. */
export type Position = { readonly column: number; readonly index: number };

export type Destination = Place & { readonly columnId: string };

/** A place that is kept while others change the board. */
export type Slot = Destination & { readonly index: number };

export const columnsWithout = (columns: readonly MoveColumn[], cardId: string): readonly MoveColumn[] =>
  columns.map(({ id, name, cards }) => ({ id, name, cards: cards.filter((card) => card.id !== cardId) }));

export function findCard(columns: readonly MoveColumn[], cardId: string): Position | null {
  for (const [column, { cards }] of columns.entries()) {
    const index = cards.findIndex(({ id }) => id === cardId);
    if (index >= 0) return { column, index };
  }
  return null;
}

const STEPS: Readonly<Record<string, Position>> = {
  ArrowUp: { column: 0, index: -1 },
  ArrowDown: { column: 0, index: 1 },
  ArrowLeft: { column: -1, index: 0 },
  ArrowRight: { column: 1, index: 0 },
};

export function stepPosition(columns: readonly MoveColumn[], position: Position, key: string): Position {
  const step = STEPS[key];
  if (!step) return position;
  const column = within(position.column + step.column, columns.length - 1);
  return { column, index: within(position.index + step.index, columns[column]?.cards.length ?? 0) };
}

export function moveDestination(columns: readonly MoveColumn[], { column, index }: Position): Destination {
  const target = columns[column];
  if (!target || index < 0 || index > target.cards.length) throw new Error('Invalid move destination');
  return { columnId: target.id, ...neighboursAt(target.cards, index) };
}

export const slotAt = (columns: readonly MoveColumn[], position: Position): Slot => ({
  ...moveDestination(columns, position),
  index: position.index,
});

/**
 * Where a slot is by now: beside the neighbour that has stayed. When Ben puts a card on top of A B, the slot between the two is
 * the third place; when he takes A to the end, it is still the one above B. Null when the column has gone.
 */
export function positionOf(columns: readonly MoveColumn[], { columnId, before, after, index }: Slot): Position | null {
  const column = columns.findIndex(({ id }) => id === columnId);
  const cards = columns[column]?.cards;
  if (!cards) return null;
  const placeOf = (id: string | null) => cards.findIndex((card) => card.id === id);
  const [above, below] = [placeOf(before), placeOf(after)];
  const places = [...(above < 0 ? [] : [above + 1]), ...(below < 0 ? [] : [below])];
  const nearest = places.toSorted((a, b) => Math.abs(a - index) - Math.abs(b - index))[0];
  return { column, index: nearest ?? within(index, cards.length) };
}

export function positionWords(columns: readonly MoveColumn[], { column, index }: Position): string {
  const { name = '', cards = [] } = columns[column] ?? {};
  return `${name}, position ${index + 1} of ${cards.length + 1}.`;
}

const within = (value: number, last: number) => Math.max(0, Math.min(value, last));
