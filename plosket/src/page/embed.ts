import type { BoardsFrame, BoardsStart } from '../../../lib/board/frame.ts';
import { type Clock, pause } from '../../../lib/flow/clock.ts';
import { messageOf } from '../../../lib/message-of.ts';
import { showShortcuts } from '../appearance/page-keys.ts';
import { SEARCH_EVENT } from '../board/search-event.ts';
import { isHeld, type PageHolds } from '../boards/page-holds.ts';

/** Resolves when the first screen is shown, with what tells how the page stands from then on. */
export type RunBoards = (options: BoardsStart) => Promise<() => PageHolds>;

const STARTED = 'This board window is already connected';
const UNFINISHED = 'Finish or save the open board edit before moving this board to another window.';

const LOOK_MS = 20;
const MOST_LOOKS = 100;

export function createBoardsFrame(root: HTMLElement, clock: Clock, run: RunBoards): BoardsFrame {
  let hasStarted = false;
  let holds = (): PageHolds => ({});
  const hasPendingEdits = () => isHeld(holds());

  const { ownerDocument: document } = root;

  return {
    hasPendingEdits,
    search() {
      document.defaultView?.focus();
      return !document.dispatchEvent(new Event(SEARCH_EVENT, { cancelable: true }));
    },
    showShortcuts() {
      document.defaultView?.focus();
      void showShortcuts(document);
    },
    async start(options = {}) {
      if (hasStarted) throw new Error(STARTED);
      hasStarted = true;
      try {
        holds = await run(options);
      } catch (error) {
        const problem = root.ownerDocument.createElement('p');
        problem.role = 'alert';
        problem.textContent = messageOf(error) || 'The board could not open. Reopen Boards to try again.';
        root.replaceChildren(problem);
        throw error;
      }
    },
    async prepareMove() {
      // a name that is being written is kept when its field loses the focus
      (root.ownerDocument.activeElement as HTMLElement | null)?.blur();
      for (let looks = 0; looks < MOST_LOOKS && holds().saving; looks++) await pause(clock, LOOK_MS);
      if (hasPendingEdits()) throw new Error(UNFINISHED);
    },
  };
}
