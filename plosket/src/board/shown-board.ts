import { byOrder } from '../../../lib/board/document/order-keys.ts';
import type { BoardView, CardSnapshot, ColumnSnapshot, LabelSnapshot } from '../../../lib/board/view.ts';
import { assigneesIn, type BoardMember, boardMembers } from '../words/people.ts';

/** A list that is on the board, with its cards in their order. */
export type ShownList = ColumnSnapshot & { readonly cards: readonly CardSnapshot[] };

/** A board as its screen shows it. */
export type ShownBoard = {
  readonly view: BoardView;
  readonly lists: readonly ShownList[];
  readonly labels: ReadonlyMap<string, LabelSnapshot>;
  readonly members: readonly BoardMember[];
  /** The present day where the person is, such as "2026-01-31". */
  readonly today: string;
  readonly mayWrite: boolean;
  /** The card that the address names, even when it was deleted or archived. */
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

type Cards = readonly CardSnapshot[];

/** The cards of a list before an edit, and after it. */
type Change = { readonly gone: Cards; readonly come: Cards };

const NONE: Cards = [];

/**
 * Works out what the screen shows. Lists and cards that an edit has not touched stay the same objects, so that they are not drawn again,
 * and only touched lists are sorted anew.
 */
export function createBoardShower(): (shown: Shown) => ShownBoard {
  let lists: ReadonlyMap<string, ShownList> = new Map();
  let labels: ReadonlyMap<string, LabelSnapshot> = new Map();
  /** All cards as they were the last time. */
  let last = NONE;
  let assigned: ReadonlySet<string> = new Set();
  let members: readonly BoardMember[] = [];
  /** The shown cards by column, in their order. */
  const cards = new Map<string, Cards>();
  let isFiltered = false;

  function readCards({ gone, come }: Change, isShown: (card: CardSnapshot) => boolean): void {
    const former = new Set(gone);
    const shown = come.filter((card) => !card.archived && isShown(card));
    for (const id of new Set([...gone, ...shown].map(({ status }) => status))) {
      const before = cards.get(id) ?? NONE;
      const now = [...before.filter((card) => !former.has(card)), ...shown.filter(({ status }) => status === id)];
      now.sort(byOrder);
      if (!isSameList(now, before)) cards.set(id, now);
    }
  }

  function readLists(columns: BoardView['columns']): readonly ShownList[] {
    const next = columns
      .filter(({ archived }) => !archived)
      .sort(byOrder)
      .map((column) => {
        const [own, known] = [cards.get(column.id) ?? NONE, lists.get(column.id)];
        return known?.cards === own && isSameEntry(column, known) ? known : { ...column, cards: own };
      });
    lists = new Map(next.map((list) => [list.id, list]));
    return next;
  }

  return ({ view, known, today, openCardId, isShown }) => {
    const isSameLabel = (label: LabelSnapshot) => isSameEntry(label, labels.get(label.id));
    if (view.labels.length !== labels.size || !view.labels.every(isSameLabel)) {
      labels = new Map(view.labels.map((label) => [label.id, label]));
    }
    const { records } = view;
    const change = { gone: without(last, records), come: without(records, last) };
    if (!isSameList(assigneesIn(change.gone), assigneesIn(change.come))) assigned = new Set(assigneesIn(records));
    const named = boardMembers(view.memberNames, known, assigned);
    const isSameMember = (member: BoardMember, place: number) => isSameEntry(member, members[place]);
    if (named.length !== members.length || !named.every(isSameMember)) members = named;
    // a filter may let cards through that it hid before
    const isAnew = isFiltered || isShown !== undefined;
    readCards(isAnew ? { gone: last, come: records } : change, (card) => isShown?.(card, { labels, members }) ?? true);
    last = records;
    isFiltered = isShown !== undefined;
    return {
      view,
      lists: readLists(view.columns),
      labels,
      members,
      today,
      mayWrite: !view.ended && !view.closing && view.status !== 'held' && view.status !== 'read-only',
      openCardId,
    };
  };
}

/** The cards that do not stand in the same place in the other list. An edit leaves nearly all cards where they are. */
const without = (some: Cards, others: Cards): Cards =>
  some === others ? NONE : some.filter((card, place) => card !== others[place]);

const isSameList = (a: readonly unknown[], b: readonly unknown[]) =>
  a.length === b.length && a.every((each, place) => each === b[place]);

const isSameEntry = (a: object, b: object | undefined) =>
  b !== undefined && Object.entries(a).every(([name, value]) => value === (b as Record<string, unknown>)[name]);
