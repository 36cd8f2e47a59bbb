/*
 * Words a board change as one line of history, reading the view as it stands before the change. A
 * creation is worded at once; other commands are first matched to a card by id, then put into
 * words by a `switch` whose default gives no line. The text is cut to length before it is compared
 * with the card's newest entry, so a long text can equal the shortened one it left earlier.
 */
import type { BoardCommand } from '../../../../lib/board/commands.ts';
import type { ActivityNote } from '../../../../lib/board/ports.ts';
import type { BoardView, CardSnapshot } from '../../../../lib/board/view.ts';
import { cutText } from '../../../../lib/files/file-names.ts';
import { isSameDay } from '../../../../lib/ui/dates.ts';
import { personName } from '../../words/people.ts';

/** The longest line, in UTF-16 units. */
const LONGEST_LINE = 2000;

type NamedCard = Extract<BoardCommand, { readonly id: string } | { readonly recordId: string }>;

/**
 * What the history of a card will say of a change that is about to be made. Most others leave no line, nor does one that would
 * only say once more what the author did last: a card keeps so many lines, and each new one costs it an old one.
 */
export function cardActivityLine(
  view: BoardView,
  command: BoardCommand,
  author: string,
  nowMs: number,
): ActivityNote | undefined {
  if (command.type === 'createRecord' || command.type === 'quickCreateRecord') {
    // The note names no record, since the new card has no id in the view yet.
    return { authorPubkey: author, text: lineOf(`added this card to ${columnName(view, command.input.status)}`) };
  }
  // `recordId` has to be tried first: `removeAttachment` carries both, and its `id` is that of the
  // file. An `id` that belongs to something else, such as the column in `renameColumn`, finds no
  // card and so leaves no line.
  const recordId = 'recordId' in command ? command.recordId : 'id' in command ? command.id : null;
  const card = view.records.find(({ id }) => id === recordId);
  const text = card && describe(view, command as NamedCard, card, author);
  if (!text) return undefined;
  const line = { authorPubkey: author, recordId: card.id, text: lineOf(text) };
  return isRepeated(card, line, nowMs) ? undefined : line;
}

/** Whether the newest entry says the same. On another day it is news again. */
function isRepeated({ activity, comments }: CardSnapshot, line: ActivityNote, nowMs: number): boolean {
  const last = activity.at(-1);
  // With no entry yet, `last?.text` is undefined and differs from the line, so the result is false
  // and `last` is known to exist below.
  if (last?.text !== line.text || last.authorPubkey !== line.authorPubkey) return false;
  // A comment that came after the entry makes the same words worth saying again. Without comments
  // the 0 lets any real time pass; a comment of the same millisecond counts as later.
  return last.createdAt > (comments.at(-1)?.createdAt ?? 0) && isSameDay(new Date(last.createdAt), new Date(nowMs));
}

const lineOf = (text: string) => cutText(text, LONGEST_LINE);

const columnName = ({ columns }: BoardView, id: string) =>
  columns.find((column) => column.id === id)?.name ?? 'another column';

function describe(view: BoardView, command: NamedCard, card: CardSnapshot, author: string): string | null {
  // An author with a known name is called by it even here; "themselves" stands in only where the
  // author has none.
  const person = (pubkey: string) =>
    pubkey === author && !view.memberNames[pubkey] ? 'themselves' : personName(pubkey, view.memberNames);
  const labelName = (id: string) => view.labels.find((label) => label.id === id)?.name ?? 'a label';
  const itemOf = (id: string) => card.checklist.find((item) => item.id === id);
  switch (command.type) {
    case 'updateRecordFields':
      return describePatch(command.patch, card);
    case 'moveRecord':
      return `moved this from ${columnName(view, card.status)} to ${columnName(view, command.toColumn)}`;
    case 'archiveRecord':
      return 'archived this card';
    case 'restoreRecord':
    case 'unarchiveRecord':
      return 'restored this card';
    case 'addAssignee':
      return `assigned ${person(command.pubkey)}`;
    case 'removeAssignee':
      return `unassigned ${person(command.pubkey)}`;
    case 'addRecordLabel':
      return `added the label ${labelName(command.labelId)}`;
    case 'removeRecordLabel':
      return `removed the label ${labelName(command.labelId)}`;
    case 'checklistAdd':
      return `added checklist item ${command.text}`;
    case 'checklistToggle': {
      // The item is seen as it was before the toggle, so one that is done now is about to be
      // unticked.
      const item = itemOf(command.itemId);
      return `${item?.done ? 'unticked' : 'ticked'} ${item?.text ?? 'a checklist item'}`;
    }
    case 'checklistReorder':
      return 'reordered the checklist';
    case 'checklistDelete':
      return `deleted checklist item ${itemOf(command.itemId)?.text ?? ''}`;
    case 'removeAttachment':
      return `removed ${card.attachments.find(({ id }) => id === command.id)?.name ?? 'a file'}`;
    default:
      return null;
  }
}

function describePatch(
  { title, description, dueDate }: Extract<BoardCommand, { readonly type: 'updateRecordFields' }>['patch'],
  card: CardSnapshot,
): string {
  // One line is given per patch, and the first match wins: a patch with both title and description
  // is told as a renaming. The title named is the old one, as `card` is not changed yet.
  if (title !== undefined) return `renamed this from ${card.title || 'its previous title'}`;
  if (description !== undefined) return 'changed the description';
  // What is left over is taken to be the colour, so a new field in the patch needs its own test
  // above this one.
  if (dueDate === undefined) return 'changed the note colour';
  // Undefined was dealt with above; null or an empty string means that the date is taken away.
  return dueDate ? `set the due date to ${dueDate}` : 'removed the due date';
}
