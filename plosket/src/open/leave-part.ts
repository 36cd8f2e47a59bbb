import type { MenuItem } from '../../../lib/ui/menu.tsx';
import { type BoardOnScreen, type BoardPart, servedHere } from '../boards/board-on-screen.ts';
import { openLeaveDialog } from './leave-dialog.tsx';

/** The buttons that leave the board, and end it for all members. */
export function leavePart(board: BoardOnScreen): BoardPart {
  function ending(): readonly MenuItem[] {
    const own = servedHere(board);
    if (!own || own.session.snapshot().ended) return [];
    const action = own.served.kept ? 'close' : 'leave';
    const label = action === 'close' ? 'Close board…' : 'Leave board…';
    return [{ label, danger: true, run: () => openLeaveDialog(board, own, action) }];
  }

  return { more: ending };
}
