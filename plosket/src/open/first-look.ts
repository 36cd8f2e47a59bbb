import type { Board } from '../../../lib/board/ports.ts';
import type { BoardView } from '../../../lib/board/view.ts';
import { type Clock, pause } from '../../../lib/flow/clock.ts';
import { createListeners } from '../../../lib/flow/listeners.ts';
import { holdPresses } from './held-presses.ts';

/** A board on screen whose document is still being read. */
export type FirstLook = {
  /** The board itself takes its place in the same elements, and what was pressed meanwhile happens on it. Gives the end of showing it. */
  goOnWith(board: Board): () => void;
  close(): void;
};

export function showFirstLook(root: HTMLElement, view: BoardView, mount: (board: Board) => () => void): FirstLook {
  const listeners = createListeners<[BoardView]>('boards');
  const presses = holdPresses(root.ownerDocument);
  let board: Board | null = null;

  const unmount = mount({
    boardId: view.boardId,
    get isClosed() {
      return board?.isClosed ?? false;
    },
    snapshot: () => board?.snapshot() ?? view,
    subscribe(listener) {
      const leave = listeners.add(listener);
      listener(board?.snapshot() ?? view);
      return leave;
    },
    async dispatch(command, note) {
      if (!board) throw new Error('This board is still being read.');
      return board.dispatch(command, note);
    },
    dismissReplaced: (id) => board?.dismissReplaced(id),
  });

  return {
    goOnWith(read) {
      board = read;
      const stopHearing = read.subscribe(listeners.tell);
      // the caller has its end by then: what happens may ask for that
      queueMicrotask(presses.release);
      return () => {
        stopHearing();
        unmount();
      };
    },
    close() {
      presses.forget();
      unmount();
    },
  };
}

/** The longest wait for a drawing: a window out of sight draws nothing. */
const LONGEST_UNDRAWN_MS = 200;

/** Resolves when what is on the page now can be seen. */
export const untilSeen = (window: Window, clock: Clock): Promise<void> =>
  Promise.race([
    pause(clock, LONGEST_UNDRAWN_MS),
    new Promise<void>((resolve) => void window.requestAnimationFrame(() => void clock.later(resolve, 0))),
  ]);
