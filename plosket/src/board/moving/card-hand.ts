import type { BoardPage } from '../page.ts';
import type { ShownList } from '../shown-board.ts';
import {
  columnsWithout,
  findCard,
  type MoveColumn,
  moveDestination,
  type Position,
  positionOf,
  type Slot,
  slotAt,
} from './positions.ts';

/** How a card's tile looks while it is held: raised, or only the gap into which it will fall. */
export type HeldLook = 'is-lifted' | 'is-gap';

export type ListWithHeld = ShownList & {
  readonly held?: { readonly cardId: string; readonly look: HeldLook | null };
};

/** Where a held card is, among the others. */
export type Whereabouts = {
  readonly columns: readonly MoveColumn[];
  readonly position: Position;
  /** The name of the column that it was taken from. */
  readonly home: string;
};

/** None of this does anything once the card is released, or gone from the board. */
export type HeldCard = {
  readonly title: string;
  where(): Whereabouts | null;
  /** Null puts it back. */
  hold(position: Position | null): void;
  /** Keeps it where it is held. Rejects when the board refuses that. */
  drop(): Promise<Whereabouts>;
  /** Ends the move, once the card has fallen into its gap. */
  land(): void;
  release(): void;
};

/**
 * Holds the one card that the person moves in this window, by mouse, finger or keys. The board is drawn as if the card lay where it is
 * held: so others may change the board meanwhile, and the move goes on.
 */
export type CardHand = {
  readonly isFree: boolean;
  take(cardId: string, look: HeldLook, onLost: () => void): HeldCard | null;
  /** The lists as they are to be drawn. */
  arrange(lists: readonly ShownList[]): readonly ListWithHeld[];
  /** Runs after each drawing. */
  drawn(): void;
};

type Held = {
  readonly cardId: string;
  look: HeldLook | null;
  /** Null where it lies anyway. */
  slot: Slot | null;
  readonly onLost: () => void;
};

export function createCardHand(page: BoardPage): CardHand {
  let current: Held | null = null;
  let drawn: readonly ShownList[] = [];

  function locate({ cardId, slot }: Held, lists: readonly ShownList[]): Whereabouts | null {
    const own = findCard(lists, cardId);
    if (!own) return null;
    const columns = columnsWithout(lists, cardId);
    const position = (slot && positionOf(columns, slot)) ?? own;
    return { columns, position, home: lists[own.column]?.name ?? '' };
  }

  return {
    get isFree() {
      return current === null;
    },
    take(cardId, look, onLost) {
      const { lists } = page.shown();
      const own = findCard(lists, cardId);
      const card = own && lists[own.column]?.cards[own.index];
      if (current || !card) return null;
      const held: Held = { cardId, look, slot: slotAt(columnsWithout(lists, cardId), own), onLost };
      const isHeld = () => current === held;
      current = held;
      page.redraw();
      return {
        title: card.title,
        where: () => (isHeld() ? locate(held, page.shown().lists) : null),
        hold(position) {
          // a drag asks this in each frame
          const columnId = position ? drawn[position.column]?.id : undefined;
          const isSame = columnId === held.slot?.columnId && position?.index === held.slot?.index;
          if (!isHeld() || isSame) return;
          held.slot = position && slotAt(columnsWithout(drawn, cardId), position);
          page.redraw();
        },
        async drop() {
          const where = isHeld() && locate(held, page.shown().lists);
          if (!where) throw new Error('The card is not on the board any more');
          const { columnId, before, after } = moveDestination(where.columns, where.position);
          await page.send({ type: 'moveRecord', id: cardId, toColumn: columnId, before, after });
          return where;
        },
        land() {
          if (!isHeld()) return;
          held.look = null;
          page.redraw();
        },
        release() {
          if (!isHeld()) return;
          current = null;
          page.redraw();
        },
      };
    },
    arrange(lists) {
      drawn = lists;
      const where = current && locate(current, lists);
      if (!current || !where) return lists;
      const { cardId, look, slot } = current;
      const { columns, position } = where;
      // its neighbours may leave one after the other
      if (slot) current.slot = slotAt(columns, position);
      const card = lists.flatMap(({ cards }) => cards).find(({ id }) => id === cardId);
      return lists.map((list, place) => {
        const others = columns[place]?.cards ?? [];
        if (place === position.column && card) {
          return { ...list, cards: others.toSpliced(position.index, 0, card), held: { cardId, look } };
        }
        return others.length === list.cards.length ? list : { ...list, cards: others };
      });
    },
    drawn() {
      if (!current || findCard(drawn, current.cardId)) return;
      const { onLost } = current;
      current = null;
      onLost();
    },
  };
}
