import type * as Y from 'yjs';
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
import { isSharedMap, type SharedMap } from './shared-map.ts';

export type BoardContent = Pick<
  BoardView,
  'name' | 'memberNames' | 'starterCardIds' | 'columns' | 'labels' | 'records' | 'views'
>;

/** Changes with the content, since no edit only deletes. */
export const contentKey = ({ doc }: BoardDocument): string => toHex(sha256(canonicalStateVector(doc)));

/**
 * Reads a board for its screen, and of its cards only those that were written since the last time. A card that no edit has touched stays
 * the same object, also when another copy of the board takes over: so what is drawn is what has changed.
 */
export function createBoardReader(): (board: BoardDocument) => BoardContent {
  const shown = new Map<string, CardSnapshot>();
  const starters = new Set<string>();
  const written = new Set<string>();
  let records: readonly CardSnapshot[] = [];
  let known: SharedMap | null = null;

  function hear(events: readonly Y.YEvent<Y.AbstractType<unknown>>[]): void {
    for (const { path, keys } of events) {
      const ids = path.length > 0 ? path.slice(0, 1) : keys.keys();
      for (const id of ids) written.add(`${id}`);
    }
  }

  function follow(next: SharedMap): void {
    known?.unobserveDeep(hear);
    next.observeDeep(hear);
    known = next;
    for (const id of [...shown.keys(), ...next.keys()]) written.add(id);
  }

  function readWritten(from: SharedMap): void {
    if (written.size === 0) return;
    for (const id of written) {
      const card = from.get(id);
      const isCard = isSharedMap(card);
      if (isCard) shown.set(id, readCard(id, card, shown.get(id)));
      else shown.delete(id);
      if (isCard && isStarterCard(card)) starters.add(id);
      else starters.delete(id);
    }
    written.clear();
    records = [...shown.values()];
  }

  return (board) => {
    if (known !== board.records) follow(board.records);
    readWritten(board.records);
    return {
      name: nameOf(board),
      memberNames: memberNames(board),
      starterCardIds: [...starters],
      columns: listColumns(board),
      labels: listLabels(board),
      records,
      views: listViews(board),
    };
  };
}
