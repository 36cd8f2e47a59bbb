import { byOrder, type Ordered } from '../document/order-keys.ts';
import type { BoardView, CardSnapshot, ColumnSnapshot } from '../view.ts';
import {
  FORMAT,
  LONGEST_ORDER,
  orderAt,
  type PortableBoardExport,
  type PortableCard,
  parsePortableBoardExport,
  VERSION,
} from './format.ts';

/** Throws when the board holds more than the format allows. `now` is in milliseconds. */
export function writePortableBoardExport(view: BoardView, now: number): PortableBoardExport {
  if (view.status === 'saving') throw new Error('Wait for the current change to save before exporting.');
  const columns = withShortOrders(view.columns);
  const labels = new Set(view.labels.map(({ id }) => id));
  const written: PortableBoardExport = {
    format: FORMAT,
    version: VERSION,
    exportedAt: now,
    board: { id: view.boardId, name: view.name },
    columns: columns.map(({ id, name, order, isDone, archived }) => ({ id, name, order, isDone, archived })),
    labels: view.labels.map(({ id, name, color, archived }) => ({ id, name, color, archived })),
    members: Object.entries(view.memberNames).map(([id, name]) => ({ id, name })),
    cards: withShortOrders(view.records).map((card) => writeCard(placeCard(card, columns), labels)),
  };
  return parsePortableBoardExport(JSON.stringify(written));
}

function writeCard(card: CardSnapshot, labels: ReadonlySet<string>): PortableCard {
  const { id, title, description, status, order, assignees, dueDate, paper, archived, createdAt, updatedAt } = card;
  const historyOf = (entries: CardSnapshot['comments'], kind: 'comment' | 'activity') =>
    entries.map((entry) => ({
      id: entry.id,
      author: entry.authorPubkey,
      text: entry.text,
      at: entry.createdAt,
      kind,
    }));
  return {
    id,
    title,
    description,
    status,
    order,
    assignees,
    // a member may have undone a label that others had given to cards already
    labels: card.labels.filter((label) => labels.has(label)),
    dueDate,
    paper,
    checklist: withShortOrders(card.checklist).map((item) => ({
      id: item.id,
      text: item.text,
      done: item.done,
      order: item.order,
    })),
    history: [...historyOf(card.comments, 'comment'), ...historyOf(card.activity, 'activity')],
    files: card.attachments.map(({ id, name, type, size, addedAt }) => ({ id, name, type, size, addedAt })),
    archived,
    createdAt,
    updatedAt,
  };
}

/** Finds a place for a card whose column was undone while it had cards. Such cards are off the board, as archived ones are. */
function placeCard(card: CardSnapshot, columns: readonly ColumnSnapshot[]): CardSnapshot {
  if (columns.some(({ id }) => id === card.status)) return card;
  const first = columns.find(({ archived }) => !archived);
  return first ? { ...card, status: first.id, archived: true } : card;
}

/** Numbers a list anew that has keys beyond the format's length, as other programs have written them. */
function withShortOrders<T extends Ordered>(list: readonly T[]): readonly T[] {
  if (list.every(({ order }) => order.length <= LONGEST_ORDER)) return list;
  const places = new Map(list.toSorted(byOrder).map(({ id }, index) => [id, orderAt(index + 1)]));
  return list.map((each) => ({ ...each, order: places.get(each.id) ?? each.order }));
}
