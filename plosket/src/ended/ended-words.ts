/*
 * Builds the sentences shown about an ended board: why it ended, what was not sent, the short line
 * for a kept copy and the question before removal. The functions are pure and choose their wording
 * by the kind of ending and the count of changes. Dates come from the moment of the rekey.
 */
import type { EndedBoard } from '../../../lib/board/view.ts';
import { formatDayOfYear } from '../../../lib/ui/dates.ts';

type Ended = Pick<EndedBoard, 'kind' | 'rekeyCreatedAt'>;

const STAYS = 'What was already on this device stays here, read-only.';

const capitalised = (text: string) => text.charAt(0).toUpperCase() + text.slice(1);

/** The sentence that says why this device can no longer write on the board. */
export function endedBoardText({ kind, rekeyCreatedAt }: Ended, boardName: string): string {
  // A nameless board still gives a readable sentence.
  const name = boardName || 'this board';
  const day = formatDayOfYear(rekeyCreatedAt);
  // There is no default case, so under strict null checks a new kind fails to compile until it has
  // its own sentence here.
  switch (kind) {
    case 'closed':
      return `${name} was closed on ${day}. ${STAYS}`;
    case 'keeper-removed':
      return `Someone else who holds the key to ${name} changed who can use it, and you are no longer one of them. ${STAYS}`;
    case 'removed':
      return `You were removed from ${name} on ${day}. You won’t see changes made after that. Changes made here after that may not have reached anyone. ${STAYS}`;
    case 'left-out':
      // The sentence opens with the name, so the fallback "this board’s key" has to become "This
      // board’s key".
      return capitalised(
        `${name}’s key changed on ${day} and this device wasn’t given the new one. You won’t see changes made after that. ${STAYS} To join again, ask whoever looks after ${name} for a new invite link.`,
      );
  }
}

/** Null when all have left the device. */
export function unsentChangesText(count: number, kind: EndedBoard['kind']): string | null {
  if (count <= 0) return null;
  const unsent =
    count === 1 ? '1 change on this device was not sent.' : `${count} changes on this device were not sent.`;
  // These two kinds get the bare count; only the others go on to say what joining again does with
  // the changes.
  if (kind === 'closed' || kind === 'keeper-removed') return unsent;
  // The two wordings are kept whole because "it" and "them", "fits" and "fit", "replaces" and
  // "replace" all change with the count.
  return count === 1
    ? `${unsent} Joining again with a new invite link adds it back if it still fits, and where someone has changed the same thing since, it replaces theirs.`
    : `${unsent} Joining again with a new invite link adds them back as far as they still fit, and where someone has changed the same thing since, they replace theirs.`;
}

/** The line on a copy that the person has chosen to keep. */
export function readOnlyLine({ kind, rekeyCreatedAt }: Ended): string {
  switch (kind) {
    case 'closed':
      return 'Read-only. This board has closed.';
    case 'keeper-removed':
      return 'Read-only. Someone else who holds the key to this board changed who can use it.';
    case 'removed':
      return `Read-only. You were removed on ${formatDayOfYear(rekeyCreatedAt)}.`;
    case 'left-out':
      return 'Read-only. Ask whoever looks after this board for a new invite link.';
  }
}

export function removeFromDeviceQuestion(boardName: string, lost: number): string {
  const changes = lost === 1 ? '1 change' : `${lost} changes`;
  // Carries its own leading space, so that leaving it out leaves no gap. With 3 lost it reads "Its
  // cards are deleted here. 3 changes that reached no relay will be lost. Other people keep their
  // copies."; with 0 the middle sentence is gone.
  const loses = lost > 0 ? ` ${changes} that reached no relay will be lost.` : '';
  return `Remove ${boardName} from this device? Its cards are deleted here.${loses} Other people keep their copies.`;
}
