/*
 * Puts a clash between two writers into words, and builds the command that would set the writer's
 * own value again. Both functions look up the card and the columns in the view they are given, so
 * they speak of the board as it is now. Neither sends anything: the caller gets a sentence, or a
 * command or null.
 */
import type { BoardCommand } from '../../../lib/board/commands.ts';
import type { BoardView, ReplacedChange } from '../../../lib/board/view.ts';
import { formatDueDate } from '../words/dates.ts';

/** The sentence that tells a writer how their text was replaced by another member's. */
export function replacedText(
  { recordId, field, mine, theirs }: Omit<ReplacedChange, 'id'>,
  { records, columns }: Pick<BoardView, 'records' | 'columns'>,
): string {
  // For a title that was replaced, this is normally the other member's title already. A card that
  // is not among the records becomes "a card".
  const title = records.find(({ id }) => id === recordId)?.title;
  const card = title === undefined ? 'a card' : `“${title}”`;
  const columnOf = (value: unknown) => columns.find(({ id }) => id === value)?.name ?? 'another column';
  // A value that is no text, or that formats to an empty text, reads as "no due date".
  const dateOf = (value: unknown) => (typeof value === 'string' && formatDueDate(value)) || 'no due date';
  switch (field) {
    case 'title':
      return `Your title “${mine ?? ''}” was replaced. Someone else renamed this card to ${card} at the same time.`;
    case 'description':
      return `Your description for ${card} was replaced. Someone else changed it at the same time.`;
    case 'dueDate':
      return `Your due date for ${card} (${dateOf(mine)}) was replaced. Someone else set ${dateOf(theirs)} at the same time.`;
    case 'status':
      return `Your move of ${card} to ${columnOf(mine)} was replaced. Someone else moved it to ${columnOf(theirs)} at the same time.`;
  }
}

/** Brings back what was replaced. Null once the card has gone, or says something else again. */
export function useMine(
  { recordId: id, field, mine, theirs }: Omit<ReplacedChange, 'id'>,
  { records, columns }: Pick<BoardView, 'records' | 'columns'>,
): BoardCommand | null {
  const card = records.find((each) => each.id === id);
  // An empty text, null and undefined count as the same here: a due date of null still matches
  // theirs when that is undefined.
  if (!card || card.archived || (card[field] || null) !== (theirs || null)) return null;
  const text = typeof mine === 'string' ? mine : '';
  // An emptied title or description is sent as an empty text, but an emptied due date as null.
  if (field !== 'status')
    return { type: 'updateRecordFields', id, patch: { [field]: text || (field === 'dueDate' ? null : '') } };
  // A card can't go back to a column that was archived or is gone. When one is found, mine equals
  // its id, so text below is that id and not empty.
  const isThere = columns.some((column) => column.id === mine && !column.archived);
  return isThere ? { type: 'moveRecord', id, toColumn: text, before: null, after: null } : null;
}
