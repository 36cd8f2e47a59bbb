import type { MenuItem } from '../../../lib/ui/menu.tsx';
import type { BoardNotice } from '../board/options.ts';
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

  /** A closing that was asked for days ago must not go unnoticed either way. */
  function calledOff(): readonly BoardNotice[] {
    const own = servedHere(board);
    if (!own?.served.standing.now.isCloseCalledOff) return [];
    const forget = () => void own.served.kept?.forgetCalledOff().catch(failed);
    const closeNow = () => openLeaveDialog(board, own, 'close');
    return [
      {
        id: 'close-called-off',
        text: `${board.name} wasn’t closed. Its key was changed on another of your devices after you asked, so it stays open for everyone.`,
        actions: [
          { label: 'Close board…', run: closeNow },
          { label: 'Keep it open', run: forget },
        ],
      },
    ];
  }

  return { more: ending, notices: calledOff };
}

const failed = (error: unknown) => console.warn('boards: a notice is not forgotten:', error);
