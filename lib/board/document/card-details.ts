import type { Place } from '../commands.ts';
import type { AttachmentReference } from '../view.ts';
import { copyReference, isAttachmentReference } from './attachment-reference.ts';
import type { BoardDocument } from './board-document.ts';
import { changeCard, requireRecord } from './cards.ts';
import { placesIn, putMoved, roomBetween, roomFor } from './places.ts';
import { isActivityEntry, MOST_ACTIVITY, readActivity } from './read-card.ts';
import { collectionOf, createSharedMap, isSharedMap, requireEntry, type SharedMap, write } from './shared-map.ts';
import { changeForGood } from './undo.ts';

export function checklistAdd(board: BoardDocument, recordId: string, text: string, place: Partial<Place>): string {
  const card = requireRecord(board, recordId);
  const id = crypto.randomUUID();
  const room = roomFor(placesIn(card.get('checklist')), place);
  changeCard(board, card, (put) => {
    const checklist = collectionOf(card, 'checklist');
    putMoved(put, checklist, room);
    put(checklist, id, () => createSharedMap({ id, text, done: false, order: room.order }));
  });
  return id;
}

export function checklistToggle(board: BoardDocument, recordId: string, itemId: string): void {
  const card = requireRecord(board, recordId);
  const item = requireItem(card, itemId);
  changeCard(board, card, (put) => put(item, 'done', item.get('done') !== true));
}

export function checklistReorder(board: BoardDocument, recordId: string, itemId: string, place: Place): void {
  const card = requireRecord(board, recordId);
  const item = requireItem(card, itemId);
  const room = roomBetween(placesIn(card.get('checklist')), place);
  changeCard(board, card, (put) => {
    putMoved(put, collectionOf(card, 'checklist'), room);
    put(item, 'order', room.order);
  });
}

/** Deletes an entry of the checklist. This cannot be undone. */
export function checklistDelete(board: BoardDocument, recordId: string, itemId: string): void {
  const card = requireRecord(board, recordId);
  requireItem(card, itemId);
  changeForGood(board, (put) => {
    put(collectionOf(card, 'checklist'), itemId, false);
    put(card, 'updatedAt', board.clock.nowMs());
  });
}

export function addComment(
  board: BoardDocument,
  recordId: string,
  authorPubkey: string,
  text: string,
  createdAt: number = board.clock.nowMs(),
): string {
  const card = requireRecord(board, recordId);
  const id = crypto.randomUUID();
  const build = () => createSharedMap({ id, authorPubkey, text, createdAt });
  changeCard(board, card, (put) => put(collectionOf(card, 'comments'), id, build), createdAt);
  return id;
}

/** Adds a line to the card's history. It goes with another change, and does not take that one's place in `undo`. */
export function addActivity(
  board: BoardDocument,
  recordId: string,
  authorPubkey: string,
  text: string,
  createdAt: number = board.clock.nowMs(),
): void {
  const entry = { id: crypto.randomUUID(), authorPubkey, text, createdAt };
  if (!isActivityEntry(entry)) throw new Error('Invalid card activity');
  const card = requireRecord(board, recordId);
  board.doc.transact(() => {
    const activity = collectionOf(card, 'activity');
    write(activity, entry.id, entry);
    for (const { id } of readActivity(card).slice(0, -MOST_ACTIVITY)) write(activity, id, false);
  });
}

/** Adds a file. One that was taken off never comes back under the same id. */
export function addAttachment(board: BoardDocument, recordId: string, reference: AttachmentReference): void {
  if (!isAttachmentReference(reference)) throw new Error('Invalid attachment reference');
  const card = requireRecord(board, recordId);
  if (attachmentState(board, recordId, reference.id) !== 'absent') {
    throw new Error('Attachment id already exists or was removed');
  }
  changeForGood(board, (put) => {
    put(collectionOf(card, 'attachments'), reference.id, () => createSharedMap(copyReference(reference)));
    put(card, 'updatedAt', reference.addedAt);
  });
}

export function attachmentState(
  { records }: Pick<BoardDocument, 'records'>,
  recordId: string,
  attachmentId: string,
): 'absent' | 'live' | 'removed' {
  const card = records.get(recordId);
  const attachments = isSharedMap(card) && card.get('attachments');
  if (!isSharedMap(attachments) || !attachments.has(attachmentId)) return 'absent';
  return isSharedMap(attachments.get(attachmentId)) ? 'live' : 'removed';
}

/** Takes a file off the card. This cannot be undone. */
export function removeAttachment(board: BoardDocument, recordId: string, id: string): void {
  const card = requireRecord(board, recordId);
  requireEntry(card.get('attachments'), id, 'attachment');
  changeForGood(board, (put) => {
    put(collectionOf(card, 'attachments'), id, false);
    put(card, 'updatedAt', board.clock.nowMs());
  });
}

const requireItem = (card: SharedMap, id: string): SharedMap =>
  requireEntry(card.get('checklist'), id, 'checklist item');
