import { isHexKey, isRecord, isWholeNumber } from '../../check.ts';
import type {
  ActivityEntry,
  AttachmentReference,
  CardSnapshot,
  ChecklistItemSnapshot,
  CommentSnapshot,
} from '../view.ts';
import { copyReference, isAttachmentReference } from './attachment-reference.ts';
import { byOrder, compareTexts } from './order-keys.ts';
import { isPaper } from './papers.ts';
import { isLive, orderOf } from './places.ts';
import { entriesOf, isSharedMap, membersOf, numberOf, type SharedMap, textOf } from './shared-map.ts';
import { snapshotOf } from './snapshots.ts';

/** The most history entries that a card keeps. */
export const MOST_ACTIVITY = 200;

export const LONGEST_ACTIVITY_TEXT = 2000;
const LAST_DATE_MS = 8.64e15;

/** Gives the known snapshot, perhaps of another copy of the board, if the card still says the same. */
export const readCard = (id: string, card: SharedMap, known?: CardSnapshot): CardSnapshot =>
  snapshotOf(card, () => {
    const snapshot = takeSnapshot(id, card);
    return known && isSame(known, snapshot) ? known : snapshot;
  });

/** Other programs write cards, too: what is missing or of another kind reads as empty. */
const takeSnapshot = (id: string, card: SharedMap): CardSnapshot => ({
  id,
  title: textOf(card, 'title'),
  description: textOf(card, 'description'),
  status: textOf(card, 'status'),
  order: orderOf(card),
  assignees: membersOf(card.get('assignees')),
  labels: membersOf(card.get('labels')),
  dueDate: textOf(card, 'dueDate') || null,
  paper: paperOf(card),
  checklist: readChecklist(card),
  comments: readComments(card),
  activity: readActivity(card).slice(-MOST_ACTIVITY),
  attachments: readAttachments(card),
  archived: !isLive(card),
  createdAt: numberOf(card, 'createdAt'),
  updatedAt: numberOf(card, 'updatedAt'),
});

/** Oldest first. */
export const readActivity = (card: SharedMap): ActivityEntry[] =>
  valuesOf(card.get('activity'))
    .flatMap(([key, value]) => readEntry(key, value) ?? [])
    .sort(byTime('createdAt'));

export function isActivityEntry(value: unknown): value is ActivityEntry {
  if (!isRecord(value) || typeof value.id !== 'string' || !isHexKey(value.authorPubkey)) return false;
  if (typeof value.text !== 'string' || value.text.length > LONGEST_ACTIVITY_TEXT) return false;
  return isWholeNumber(value.createdAt) && Math.abs(value.createdAt) <= LAST_DATE_MS;
}

function readEntry(key: string, value: unknown): ActivityEntry | null {
  if (!isActivityEntry(value) || value.id !== key) return null;
  const { id, authorPubkey, text, createdAt } = value;
  return { id, authorPubkey, text, createdAt };
}

const readChecklist = (card: SharedMap): ChecklistItemSnapshot[] =>
  entriesOf(card.get('checklist'))
    .map(([id, item]) => ({ id, text: textOf(item, 'text'), done: item.get('done') === true, order: orderOf(item) }))
    .sort(byOrder);

const readComments = (card: SharedMap): CommentSnapshot[] =>
  entriesOf(card.get('comments'))
    .map(([id, comment]) => ({
      id,
      authorPubkey: textOf(comment, 'authorPubkey'),
      text: textOf(comment, 'text'),
      createdAt: numberOf(comment, 'createdAt'),
    }))
    .sort(byTime('createdAt'));

const readAttachments = (card: SharedMap): AttachmentReference[] =>
  entriesOf(card.get('attachments'))
    .flatMap(([id, attachment]) => {
      const reference: unknown = attachment.toJSON();
      return isAttachmentReference(reference, id) ? [copyReference(reference)] : [];
    })
    .sort(byTime('addedAt'));

function paperOf(card: SharedMap): CardSnapshot['paper'] {
  const paper = card.get('paper');
  return isPaper(paper) ? paper : null;
}

const valuesOf = (map: unknown): readonly [string, unknown][] => (isSharedMap(map) ? Array.from(map.entries()) : []);

function isSame(a: unknown, b: unknown): boolean {
  if (!isObject(a) || !isObject(b)) return a === b;
  const names = Object.keys(a);
  return names.length === Object.keys(b).length && names.every((name) => isSame(a[name], b[name]));
}

const isObject = (value: unknown): value is Readonly<Record<string, unknown>> =>
  typeof value === 'object' && value !== null;

const byTime =
  <Field extends string>(field: Field) =>
  (a: { readonly id: string } & Readonly<Record<Field, number>>, b: typeof a): number =>
    a[field] - b[field] || compareTexts(a.id, b.id);
