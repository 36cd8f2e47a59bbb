import type { BoardsFrame, BoardsStart } from '../../../lib/board/frame.ts';
import { type Clock, pause } from '../../../lib/flow/clock.ts';
import { inTime } from '../../../lib/flow/until-aborted.ts';
import { messageOf } from '../../../lib/message-of.ts';
import { isFull } from '../../../lib/storage/full-disk.ts';
import { menuKeys } from '../board/menu-keys.ts';
import { asksBeforeClosing, isHeld } from '../boards/page-holds.ts';
import type { RunningBoards } from './boards-app.tsx';

/** Resolves when the first screen is shown. */
export type RunBoards = (options: BoardsStart) => Promise<RunningBoards>;

const STARTED = 'This board window is already connected';
const UNFINISHED = 'Finish or save the open board edit before moving this board to another window.';

const FULL = 'The disk of this device is full, so your boards cannot open. Make room there, then come back to Boards.';
const NOT_OPENED = 'The board could not open. Reopen Boards to try again.';

const SETTLES_WITHIN_MS = 2_000;
/** A slow computer may take a while to show the first screen. A page that takes longer has failed without saying so. */
const BEGINS_WITHIN_MS = 60_000;

/** `asksBeforeClosing` is for the page's own document, which the engine asks before it goes. */
export type OwnFrame = BoardsFrame & { asksBeforeClosing(): boolean };

export function createBoardsFrame(root: HTMLElement, clock: Clock, run: RunBoards): OwnFrame {
  let hasStarted = false;
  let running: RunningBoards | null = null;
  const begun = Promise.withResolvers<RunningBoards>();
  // the caller of `start` hears of a failure
  begun.promise.catch(() => {});
  const hasPendingEdits = () => running !== null && isHeld(running.holds());

  const { ownerDocument: document } = root;
  const { search, showShortcuts } = menuKeys(document);

  async function prepareMove(): Promise<void> {
    // a name that is being written is stored when its field loses the focus
    (document.activeElement as HTMLElement | null)?.blur();
    await Promise.race([running?.settled(), pause(clock, SETTLES_WITHIN_MS)]);
    if (hasPendingEdits()) throw new Error(UNFINISHED);
  }

  return {
    hasPendingEdits,
    asksBeforeClosing: () => running !== null && asksBeforeClosing(running.holds()),
    prepareMove,
    async openInvitation(link) {
      const boards = await inTime(clock, BEGINS_WITHIN_MS, NOT_OPENED, () => begun.promise);
      await prepareMove();
      boards.openInvitation(link);
    },
    search,
    showShortcuts,
    async start(options = {}) {
      if (hasStarted) throw new Error(STARTED);
      hasStarted = true;
      try {
        running = await run(options);
        begun.resolve(running);
      } catch (error) {
        begun.reject(error);
        const problem = root.ownerDocument.createElement('p');
        problem.role = 'alert';
        problem.textContent = isFull(error) ? FULL : messageOf(error) || NOT_OPENED;
        root.replaceChildren(problem);
        throw error;
      }
    },
  };
}
