import type { Board } from '../../../lib/board/ports.ts';
import type { BoardView } from '../../../lib/board/view.ts';
import type { BoardOnScreen, BoardPart } from '../boards/board-on-screen.ts';
import { openShareDialog } from './share-dialog.tsx';

/** Lets the chat page put a board of this person's own into a chat: everyone there can open it then. */
export function roomSharePart(board: BoardOnScreen): BoardPart {
  const { boards, boardId, here } = board;
  const { roomShare, onRoomShareReady } = boards.host;
  if (!roomShare) return {};
  let heard: Board | null = null;
  let stopHearing = () => {};
  let isReady = false;

  function share(): void {
    const chat = board.current() ? roomShare?.() : null;
    if (!chat) return;
    openShareDialog(board, {
      name: chat.name,
      async publish(link) {
        if (!board.current()) throw new Error('Reopen the board before sharing it.');
        await chat.publish({ boardId, name: board.name }, link);
      },
    });
  }

  function hear({ creationPhase, ended }: BoardView): void {
    const canShare = creationPhase !== undefined && !ended && here.session !== null;
    if (canShare === isReady) return;
    isReady = canShare;
    onRoomShareReady?.(canShare ? share : null);
    if (!canShare || boards.madeForChat !== boardId) return;
    boards.madeForChat = null;
    share();
  }

  function follow(): void {
    if (here.board === heard) return;
    stopHearing();
    heard = here.board;
    stopHearing = heard?.subscribe(hear) ?? (() => {});
  }

  board.onClose(here.onChange(follow));
  board.onClose(() => {
    stopHearing();
    if (isReady) onRoomShareReady?.(null);
  });
  follow();
  return {};
}
