import type { BoardOnScreen, BoardPart } from '../boards/board-on-screen.ts';

const FOLLOWS = 'Following the board open in another tab.';
const KEPT_THERE = 'Finish or clear the unsaved work in the other tab, then try Edit here again.';

/** What somebody can do about a board on which another window writes. */
export function windowsPart({ boards, here }: BoardOnScreen): BoardPart {
  const isElsewhere = () => here.board !== null && here.session === null;

  async function editHere(): Promise<void> {
    if (!(await here.editHere())) boards.announce(KEPT_THERE);
  }

  return {
    actions: () => (isElsewhere() ? [{ label: 'Edit here', isMain: true, run: () => void editHere() }] : []),
    statusNote: () => (isElsewhere() ? FOLLOWS : null),
  };
}
