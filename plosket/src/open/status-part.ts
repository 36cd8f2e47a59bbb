import type { BoardStanding } from '../../../lib/board/standing.ts';
import { type BoardOnScreen, type BoardPart, whileServed } from '../boards/board-on-screen.ts';
import { type SyncStatus, syncStatusText } from '../words/sync-status.ts';

const NEEDS_APPROVAL = 'This device needs approval from your signer.';

const REPAIRS: Readonly<Record<NonNullable<BoardStanding['repair']>, (board: string) => string>> = {
  repairing: () => 'Checking this board. Changes are saved on this device and are not sent yet.',
  'waiting-snapshot': () =>
    'Waiting for a checked copy of this board. Changes are saved on this device and are not sent yet.',
  'out-of-step': (board) =>
    `Waiting for whoever looks after ${board} to open it. Some changes are only on their device.`,
};

/** How long changes are on their way before that is shown: most are sent at once, and many signers answer by themselves. */
const SAID_AFTER_MS = 5_000;

const lostText = (count: number) =>
  count === 1
    ? '1 change made on this device could not be brought back after the check.'
    : `${count} changes made on this device could not be brought back after the check.`;

/** The line below the board's name: whether others have what was written here. */
export function statusPart(board: BoardOnScreen): BoardPart {
  const { boards } = board;
  let standing: BoardStanding | null = null;
  let isOnline = () => true;
  let isHeard = () => true;
  let lost = 0;
  /** Whether changes have been waiting for a while. */
  const unsent = createLateness();
  const signer = createLateness();

  /** Tells whether something has been so for long enough to be said. */
  function createLateness() {
    let isLate = false;
    let stop: (() => void) | null = null;
    return {
      get isLate() {
        return isLate;
      },
      set(isSo: boolean): void {
        if (isSo) {
          stop ??= boards.clock.later(() => {
            isLate = true;
            board.redraw();
          }, SAID_AFTER_MS);
          return;
        }
        stop?.();
        [stop, isLate] = [null, false];
      },
    };
  }

  function hear(next: BoardStanding): void {
    unsent.set(next.unsent > 0);
    signer.set(next.epoch === 'needs-signer');
    if (next.unrestored > lost) boards.announce(lostText(next.unrestored - lost));
    lost = next.unrestored;
    standing = next;
    board.redraw();
  }

  whileServed(board, ({ served }, life) => {
    ({ isOnline, isHeard } = served);
    hear(served.standing.now);
    life.onClose(served.standing.onChange(() => hear(served.standing.now)));
    life.onClose(() => {
      unsent.set(false);
      signer.set(false);
      standing = null;
    });
  });

  function status({ epoch }: BoardStanding): SyncStatus {
    if (epoch) return epoch === 'needs-signer' && !signer.isLate ? 'following' : epoch;
    if (!isOnline()) return 'offline';
    if (!isHeard()) return 'waiting';
    return unsent.isLate ? 'idle' : 'sending';
  }

  return {
    statusNote({ localOnly, ended, name }) {
      if (!standing || localOnly || ended) return null;
      const { repair, epoch, needsApproval } = standing;
      if (repair) return REPAIRS[repair](name.trim() || 'this board');
      if (needsApproval) return NEEDS_APPROVAL;
      const isUpToDate = standing.unsent === 0 && !epoch && isOnline();
      return syncStatusText(isUpToDate ? 'idle' : status(standing), name, unsent.isLate ? standing.unsent : 0);
    },
  };
}
