import type { BoardSession } from '../../../lib/board/ports.ts';
import type { BoardView } from '../../../lib/board/view.ts';

/** Resolves once the board is so, or once its session has closed. */
export const untilBoard = (
  { subscribe, onClose }: Pick<BoardSession, 'subscribe' | 'onClose'>,
  isSo: (board: BoardView) => boolean,
): Promise<void> =>
  new Promise((resolve) => {
    onClose(resolve);
    const stop = subscribe((board) => {
      if (!isSo(board)) return;
      resolve();
      queueMicrotask(() => stop());
    });
  });

/** Resolves once the board has its name. That comes with its content, a while after the person has joined. */
export const untilNamed = (session: Parameters<typeof untilBoard>[0]): Promise<void> =>
  untilBoard(session, ({ name }) => name !== '');
