import type { Board, BoardSession } from '../../../lib/board/ports.ts';
import { lockName, type OpenBoard, openWriter } from '../../../lib/board/session/board-session.ts';
import { openFollower } from '../../../lib/board/session/follower.ts';
import { createLife, type Life } from '../../../lib/flow/life.ts';
import { createListeners } from '../../../lib/flow/listeners.ts';

/** A board that is open in this window, whether or not somebody looks at it. */
export type BoardHere = Life & {
  /** Null until it has been read. */
  readonly board: Board | null;
  /** False while another window writes on it. */
  readonly isOurs: boolean;
  /** Another window has taken it, or has let it go. */
  onChange(listener: () => void): () => void;
};

export type BoardHereNeeds = OpenBoard & {
  readonly locks: LockManager;
  /** Sends and receives for the board, until its session closes. */
  serve(session: BoardSession): void;
  /** The board cannot be read. */
  failed(error: unknown): void;
};

const CHANGED = 'changed';

/** Writes on a board as soon as no other window does, and follows that one until then. */
export function openBoardHere(needs: BoardHereNeeds): BoardHere {
  const { boardId, device, database, clock, locks, serve, failed } = needs;
  const stored = { boardId, device, database, clock };
  const life = createLife();
  const listeners = createListeners('board here');
  // windows tell each other that they have changed the board
  const channel = new BroadcastChannel(`plosket-tabs:${boardId}`);
  life.onClose(() => channel.close());
  let board: Board | null = null;
  let isOurs = false;

  function take(next: Board, isWriter: boolean): void {
    [board, isOurs] = [next, isWriter];
    listeners.tell();
  }

  async function follow(): Promise<() => void> {
    const follower = await openFollower(stored);
    life.onClose(follower.close);
    channel.onmessage = ({ data }) => {
      if (data?.type === CHANGED) follower.refresh().catch((error) => follower.isClosed || failed(error));
    };
    take(follower, false);
    return () => {
      channel.onmessage = null;
      void follower.close();
    };
  }

  async function write(): Promise<void> {
    const { held = [] } = await locks.query();
    const isElsewhere = held.some(({ name }) => name === lockName(boardId));
    const stopFollowing = isElsewhere ? await follow() : () => {};
    const session = await openWriter({ ...stored, locks, signal: life.signal });
    stopFollowing();
    life.onClose(session.close);
    if (!life.current()) return;
    take(session, true);
    session.subscribe(() => life.current() && channel.postMessage({ type: CHANGED }));
    serve(session);
    // another window has taken it
    session.onClose(begin);
  }

  function begin(): void {
    if (life.current()) write().catch((error) => life.current() && failed(error));
  }

  begin();
  return {
    ...life,
    get board() {
      return board;
    },
    get isOurs() {
      return isOurs;
    },
    onChange: listeners.add,
  };
}
