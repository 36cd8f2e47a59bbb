import { byOrder } from '../../../lib/board/document/order-keys.ts';
import type { BoardView, CardSnapshot, ColumnSnapshot, LabelSnapshot } from '../../../lib/board/view.ts';
import { type BoardMember, boardMembers } from '../words/people.ts';

/** A list that is on the board, with its cards in their order. */
export type ShownList = ColumnSnapshot & { readonly cards: readonly CardSnapshot[] };

/** A board as its screen shows it. */
export type ShownBoard = {
  readonly view: BoardView;
  readonly lists: readonly ShownList[];
  readonly labels: ReadonlyMap<string, LabelSnapshot>;
  readonly members: readonly BoardMember[];
  /** Such as "2026-01-31", where the person is. */
  readonly today: string;
  readonly mayWrite: boolean;
  /** What the address names, also once it is gone or off the board. */
  readonly openCardId: string | null;
};

type Shown = {
  readonly view: BoardView;
  readonly known: readonly BoardMember[];
  readonly today: string;
  readonly openCardId: string | null;
  /** Whether a card is shown in its list. */
  readonly isShown?: (card: CardSnapshot, board: Pick<ShownBoard, 'labels' | 'members'>) => boolean;
};

/** What an edit has not touched stays the same object, so that nothing of it is drawn again. */
export function createBoardShower(): (shown: Shown) => ShownBoard {
  let lists: ReadonlyMap<string, ShownList> = new Map();
  let unsorted: ReadonlyMap<string, readonly CardSnapshot[]> = new Map();
  let labels: ReadonlyMap<string, LabelSnapshot> = new Map();

  function readLists({ columns, records }: BoardView, isShown: (card: CardSnapshot) => boolean): readonly ShownList[] {
    const cards = Map.groupBy(
      records.filter((card) => !card.archived && isShown(card)),
      ({ status }) => status,
    );
    const next = columns
      .filter(({ archived }) => !archived)
      .sort(byOrder)
      .map((column) => {
        const [own = [], before, known] = [cards.get(column.id), unsorted.get(column.id), lists.get(column.id)];
        if (known && before && isSameList(own, before)) {
          return isSameEntry(column, known) ? known : { ...column, cards: known.cards };
        }
        return { ...column, cards: own.toSorted(byOrder) };
      });
    lists = new Map(next.map((list) => [list.id, list]));
    unsorted = new Map(next.map(({ id }) => [id, cards.get(id) ?? []]));
    return next;
  }

  return ({ view, known, today, openCardId, isShown = () => true }) => {
    const isSameLabel = (label: LabelSnapshot) => isSameEntry(label, labels.get(label.id));
    if (view.labels.length !== labels.size || !view.labels.every(isSameLabel)) {
      labels = new Map(view.labels.map((label) => [label.id, label]));
    }
    const members = boardMembers(view, known);
    return {
      view,
      lists: readLists(view, (card) => isShown(card, { labels, members })),
      labels,
      members,
      today,
      mayWrite: !view.ended && !view.closing && view.status !== 'held' && view.status !== 'read-only',
      openCardId,
    };
  };
}

const isSameList = (a: readonly unknown[], b: readonly unknown[]) =>
  a.length === b.length && a.every((each, place) => each === b[place]);

const isSameEntry = (a: object, b: object | undefined) =>
  b !== undefined && Object.entries(a).every(([name, value]) => value === (b as Record<string, unknown>)[name]);
