/*
 * Builds the line of status from up to three parts, leaves out the empty ones and joins the rest
 * with a dot.
 */
import type { BoardView } from '../../../lib/board/view.ts';

/**
 * The text for "held" is empty because that status gets its words from the reason for the hold
 * instead.
 */
const STATUS: Readonly<Record<BoardView['status'], string>> = {
  saved: '',
  saving: 'Saving…',
  held: '',
  'read-only': 'Read-only',
  error: 'Save failed',
};

const CLOSING = 'Closing this board. Saved changes are being sent before it ends.';

/** The reason why this window can't write on the board for now. */
const editingPausedText = (reason: BoardView['holdReason'], name: string): string =>
  reason === 'last-id-catchup' || reason === 'voided-last-id'
    ? `Editing is paused on this device until ${name.trim() || 'this board'}’s key next changes.`
    : 'Waiting for sync before editing';

/** The line below a board's name. */
export function boardStatusText(view: BoardView, note: string | null): string {
  const { status, holdReason, name, localOnly, closing, ended } = view;
  const saving = status === 'held' ? editingPausedText(holdReason, name) : STATUS[status];
  // A board kept on this device that is saving, with no note, gives "On this device only ·
  // Saving…". While it closes, the sentence about closing takes the place of the note.
  return [localOnly && 'On this device only', saving, closing && !ended ? CLOSING : note].filter(Boolean).join(' · ');
}
