import type { BoardsFrame, BoardsStart } from '../../../lib/board/frame.ts';
import { type Clock, pause } from '../../../lib/flow/clock.ts';
import { messageOf } from '../../../lib/message-of.ts';
import { menuKeys } from '../board/menu-keys.ts';
import { asksBeforeClosing, isHeld } from '../boards/page-holds.ts';
import type { RunningBoards } from './boards-app.tsx';

/** Resolves when the first screen is shown. */
export type RunBoards = (options: BoardsStart) => Promise<RunningBoards>;

const STARTED = 'This board window is already connected';
const UNFINISHED = 'Finish or save the open board edit before moving this board to another window.';

const SETTLES_WITHIN_MS = 2_000;

/** `asksBeforeClosing` is for the page's own document, which the engine asks before it goes. */
export type OwnFrame = BoardsFrame & { asksBeforeClosing(): boolean };

export function createBoardsFrame(root: HTMLElement, clock: Clock, run: RunBoards): OwnFrame {
  let hasStarted = false;
  let first: Promise<unknown> = Promise.resolve();
  let running: RunningBoards = { holds: () => ({}), settled: async () => {}, openInvitation() {} };
  const hasPendingEdits = () => isHeld(running.holds());

  const { ownerDocument: document } = root;
  const { search, showShortcuts } = menuKeys(document);

  async function prepareMove(): Promise<void> {
    // a name that is being written is stored when its field loses the focus
    (document.activeElement as HTMLElement | null)?.blur();
    await Promise.race([running.settled(), pause(clock, SETTLES_WITHIN_MS)]);
    if (hasPendingEdits()) throw new Error(UNFINISHED);
  }

  return {
    hasPendingEdits,
    asksBeforeClosing: () => asksBeforeClosing(running.holds()),
    prepareMove,
    async openInvitation(link) {
      await first;
      await prepareMove();
      running.openInvitation(link);
    },
    search,
    showShortcuts,
    async start(options = {}) {
      if (hasStarted) throw new Error(STARTED);
      hasStarted = true;
      try {
        const starting = run(options);
        first = starting;
        running = await starting;
      } catch (error) {
        const problem = root.ownerDocument.createElement('p');
        problem.role = 'alert';
        problem.textContent = messageOf(error) || 'The board could not open. Reopen Boards to try again.';
        root.replaceChildren(problem);
        throw error;
      }
    },
  };
}
