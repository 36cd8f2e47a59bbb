import { isSaid } from '../../../lib/board/portable/imported-comments.ts';
import type { BoardView, CardSnapshot } from '../../../lib/board/view.ts';
import { createBoardShower } from './shown-board.ts';

/** The number of cards that are drawn first of a long list. */
export const FIRST_DRAWN = 24;

/** All that the first picture of a board's lists shows. */
export type FirstCards = Pick<BoardView, 'name' | 'memberNames' | 'columns' | 'labels' | 'records'>;

export function firstCardsOf(view: BoardView): FirstCards {
  const { lists } = createBoardShower()({ view, known: [], today: '', openCardId: null });
  return {
    name: view.name,
    memberNames: view.memberNames,
    columns: lists.map(({ cards, ...column }) => ({ ...column, unread: Math.max(0, cards.length - FIRST_DRAWN) })),
    labels: view.labels,
    records: lists.flatMap(({ cards }) => cards.slice(0, FIRST_DRAWN).map(asOnTile)),
  };
}

/** A tile counts what is on its card, and tells nothing of it. */
const asOnTile = (card: CardSnapshot): CardSnapshot => ({
  ...card,
  description: '',
  activity: [],
  checklist: card.checklist.map((item) => ({ ...item, text: '' })),
  comments: card.comments.filter(isSaid).map((comment) => ({ ...comment, text: '' })),
  attachments: card.attachments.map((file) => ({ ...file, name: '', key: '', servers: [] })),
});
