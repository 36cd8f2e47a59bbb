import type { Board, BoardSession } from '../../../lib/board/ports.ts';
import type { ServedBoard } from '../../../lib/board/serve-board.ts';
import { lockName, type OpenBoard, openWriter } from '../../../lib/board/session/board-session.ts';
import { openFollower } from '../../../lib/board/session/follower.ts';
import { createLife, type Life } from '../../../lib/flow/life.ts';
import { createListeners } from '../../../lib/flow/listeners.ts';

/** A board that is open in this window, whether or not somebody looks at it. */
export type BoardHere = Life & {
  /** Null until it has been read. */
  readonly board: Board | null;
  /** The same, unless another window writes on it. */
  readonly session: BoardSession | null;
  /** Null as long as nothing is sent or received for it here. */
  readonly served: ServedBoard | null;
  /** Another window has taken it, or has let it go. */
  onChange(listener: () => void): () => void;
};

export type BoardHereNeeds = OpenBoard & {
  readonly locks: LockManager;
  /** Sends and receives for the board, until its session closes. */
  serve(session: BoardSession): Promise<ServedBoard | null>;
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
  let own: BoardSession | null = null;
  let served: ServedBoard | null = null;

  function take(next: Board, session: BoardSession | null): void {
    [board, own, served] = [next, session, null];
    listeners.tell();
  }

  async function follow(): Promise<() => void> {
    const follower = await openFollower(stored);
    life.onClose(follower.close);
    channel.onmessage = ({ data }) => {
      if (data?.type === CHANGED) follower.refresh().catch((error) => follower.isClosed || failed(error));
    };
    take(follower, null);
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
    take(session, session);
    session.subscribe(() => life.current() && channel.postMessage({ type: CHANGED }));
    // another window has taken it, or it has ended and is opened for reading
    session.onClose(begin);
    const serving = await serve(session);
    if (own !== session || !serving) return;
    served = serving;
    listeners.tell();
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
    get session() {
      return own;
    },
    get served() {
      return served;
    },
    onChange: listeners.add,
  };
}
