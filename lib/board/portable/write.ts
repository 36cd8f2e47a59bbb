import { cutText } from '../../files/file-names.ts';
import { isCalendarDate } from '../document/calendar-date.ts';
import { byOrder, type Ordered } from '../document/order-keys.ts';
import type { BoardView, CardSnapshot, ColumnSnapshot } from '../view.ts';
import {
  FORMAT,
  LAST_DATE_MS,
  LONGEST_ORDER,
  LONGEST_TEXT,
  MOST_COLUMNS,
  MOST_LABELS,
  orderAt,
  type PortableBoardExport,
  type PortableCard,
  parsePortableBoardExport,
  VERSION,
} from './format.ts';

const LONGEST_NAMED_TITLE = 80;

/** Throws a sentence for the person when the board holds more than the format allows. `now` is in milliseconds. */
export function writePortableBoardExport(view: BoardView, now: number): PortableBoardExport {
  if (view.status === 'saving') throw new Error('Wait for the current change to save before exporting.');
  const { records } = view;
  const columns = leaveOutDeleted(
    withShortOrders(view.columns),
    records.map(({ status }) => status),
    MOST_COLUMNS,
  );
  const labels = leaveOutDeleted(
    view.labels,
    records.flatMap((card) => card.labels),
    MOST_LABELS,
  );
  const labelIds = new Set(labels.map(({ id }) => id));
  const written: PortableBoardExport = {
    format: FORMAT,
    version: VERSION,
    exportedAt: now,
    board: { id: view.boardId, name: view.name },
    columns: columns.map(({ id, name, order, isDone, archived }) => ({ id, name, order, isDone, archived })),
    labels: labels.map(({ id, name, color, archived }) => ({ id, name, color, archived })),
    members: Object.entries(view.memberNames).map(([id, name]) => ({ id, name })),
    cards: withShortOrders(records).map((card) => writeCard(placeCard(card, columns), labelIds)),
  };
  try {
    return parsePortableBoardExport(JSON.stringify(written));
  } catch (error) {
    throw new Error(refusalOf(written), { cause: error });
  }
}

/** Names the card that an export cannot hold, so that the person can change it. */
function refusalOf(written: PortableBoardExport): string {
  const fits = (cards: readonly PortableCard[]) => {
    try {
      parsePortableBoardExport(JSON.stringify({ ...written, cards }));
      return true;
    } catch {
      return false;
    }
  };
  if (written.columns.every(({ archived }) => archived)) return 'This board has no columns. Add one, then export it.';
  const card = fits([]) && written.cards.find((each) => !fits([each]));
  if (!card) return 'This board can’t be exported: it holds more than 10 MB, 5,000 cards, 64 columns or 256 labels.';
  const why =
    card.description.length > LONGEST_TEXT
      ? 'its description is too long'
      : 'one of its texts is too long, or it has too many comments, files or checklist entries';
  return `“${cutText(card.title, LONGEST_NAMED_TITLE)}” can’t be exported: ${why}.`;
}

type Deletable = { readonly id: string; readonly archived: boolean };

/** Keeps what was deleted only where a card still has it, and as long as there is room. */
function leaveOutDeleted<T extends Deletable>(all: readonly T[], onCards: readonly string[], most: number): T[] {
  const wanted = new Set(onCards);
  let room = most - all.filter(({ archived }) => !archived).length;
  return all.filter(({ id, archived }) => !archived || (wanted.has(id) && room-- > 0));
}

function writeCard(card: CardSnapshot, labels: ReadonlySet<string>): PortableCard {
  const { id, title, description, status, order, assignees, dueDate, paper, archived, createdAt, updatedAt } = card;
  const historyOf = (entries: CardSnapshot['comments'], kind: 'comment' | 'activity') =>
    entries.map((entry) => ({
      id: entry.id,
      author: entry.authorPubkey,
      text: entry.text,
      at: readableTime(entry.createdAt),
      kind,
    }));
  return {
    id,
    title,
    description,
    status,
    order,
    assignees,
    // a member may have undone or deleted a label that others had given to cards already
    labels: card.labels.filter((label) => labels.has(label)),
    // other programs, and earlier versions of this one, took years such as "0027"
    dueDate: dueDate !== null && isCalendarDate(dueDate) ? dueDate : null,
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
    createdAt: readableTime(createdAt),
    updatedAt: readableTime(updatedAt),
  };
}

/** A device whose clock is wrong can have written any time. */
const readableTime = (milliseconds: number): number => Math.min(Math.max(0, Math.trunc(milliseconds)), LAST_DATE_MS);

/** Finds a place for a card whose column was undone while it had cards, or was left out. Such cards are off the board, as archived ones are. */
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
