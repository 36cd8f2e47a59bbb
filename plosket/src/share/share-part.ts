import type { BoardOnScreen, BoardPart } from '../boards/board-on-screen.ts';
import { openShareDialog } from './share-dialog.tsx';

/** Offers to share a board that only this device has. */
export const sharePart = (board: BoardOnScreen): BoardPart => ({
  actions: ({ localOnly, creationPhase, ended }) =>
    localOnly && creationPhase && !ended && (board.here.session || !board.here.board)
      ? [{ label: 'Invite people', run: () => openShareDialog(board) }]
      : [],
});
