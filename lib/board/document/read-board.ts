import { toHex } from '../../crypto/bytes.ts';
import { sha256 } from '../../crypto/hash.ts';
import { canonicalStateVector } from '../encoding/state-vector.ts';
import type { BoardView, CardSnapshot } from '../view.ts';
import type { BoardDocument } from './board-document.ts';
import { isStarterCard } from './cards.ts';
import { listColumns } from './columns.ts';
import { listLabels } from './labels.ts';
import { listViews, memberNames, nameOf } from './meta.ts';
import { readCard } from './read-card.ts';
import { entriesOf } from './shared-map.ts';

export type BoardContent = Pick<
  BoardView,
  'name' | 'memberNames' | 'starterCardIds' | 'columns' | 'labels' | 'records' | 'views'
>;

/** Changes with the content, since no edit only deletes. */
export const contentKey = ({ doc }: BoardDocument): string => toHex(sha256(canonicalStateVector(doc)));

/**
 * Reads a board for its screen. A card that no edit has touched stays the same object, also when another copy of the board takes over: so
 * what is drawn is what has changed.
 */
export function createBoardReader(): (board: BoardDocument) => BoardContent {
  let shown: ReadonlyMap<string, CardSnapshot> = new Map();

  return (board) => {
    const cards = new Map<string, CardSnapshot>();
    const starterCardIds: string[] = [];
    for (const [id, card] of entriesOf(board.records)) {
      cards.set(id, readCard(id, card, shown.get(id)));
      if (isStarterCard(card)) starterCardIds.push(id);
    }
    shown = cards;
    return {
      name: nameOf(board),
      memberNames: memberNames(board),
      starterCardIds,
      columns: listColumns(board),
      labels: listLabels(board),
      records: [...cards.values()],
      views: listViews(board),
    };
  };
}
