import type { BoardView } from '../../../lib/board/view.ts';
import type { BoardOnScreen, BoardPart } from '../boards/board-on-screen.ts';
import { NEEDS_SPACE } from './board-problem.tsx';

const FOLLOWS = 'Following the board open in another tab.';
const KEPT_THERE = 'Finish or clear the unsaved work in the other tab, then try Edit here again.';

/** What is said of a board on which another window writes, with the button to take it. */
export function windowsPart({ boards, here }: BoardOnScreen): BoardPart {
  /**
   * Whether another window writes on the board. No window writes on an ended one, which is read for a moment as if it were open elsewhere.
   */
  const isElsewhere = ({ ended }: BoardView) => !ended && here.board !== null && here.session === null;

  async function editHere(): Promise<void> {
    if (!(await here.editHere())) boards.announce(KEPT_THERE);
  }

  return {
    actions: (view) => (isElsewhere(view) ? [{ label: 'Edit here', isMain: true, run: () => void editHere() }] : []),
    // it was open when the disk filled up
    notices: () => (here.needsSpace ? [{ id: 'no space', text: NEEDS_SPACE, isProblem: true }] : []),
    statusNote: (view) => (isElsewhere(view) ? FOLLOWS : null),
  };
}
