import type { Board, BoardSession } from '../../../lib/board/ports.ts';
import type { ServedBoard } from '../../../lib/board/serve-board.ts';
import { lockName, type OpenBoard, openWriter } from '../../../lib/board/session/board-session.ts';
import { openFollower } from '../../../lib/board/session/follower.ts';
import { createLife, type Life } from '../../../lib/flow/life.ts';
import { createListeners } from '../../../lib/flow/listeners.ts';
import { onceThereIsSpace } from '../../../lib/storage/full-disk.ts';
import { openWindowLine } from './window-line.ts';

/** A board that is open in this window, whether or not it is on screen. */
export type BoardHere = Life & {
  /** Null until it has been read. */
  readonly board: Board | null;
  /** The session that writes on the board, or null while another window does. */
  readonly session: BoardSession | null;
  /** Null as long as nothing is sent or received for it here. */
  readonly served: ServedBoard | null;
  /** The disk is full. The board opens once there is space. */
  readonly needsSpace: boolean;
  /** Calls the listener when another window has taken the board, or has let it go. */
  onChange(listener: () => void): () => void;
  /** Takes the board from the window that writes on it. Gives false when that one holds what would be lost. */
  editHere(): Promise<boolean>;
};

export type BoardHereNeeds = OpenBoard & {
  readonly locks: LockManager;
  /** The board was moved here from another window. */
  readonly isMoved?: boolean;
  /** Nothing is read before that: a large board takes the page's thread for a while. */
  readonly after?: Promise<unknown> | undefined;
  /** Whether another window may write on it from now on: nothing half done is held here. */
  mayLetGo(): boolean;
  /** Brings back what the person was writing there, before this window writes on the board. */
  restore?(session: BoardSession): Promise<void>;
  /** Sends and receives for the board, until its session closes. */
  serve(session: BoardSession): Promise<ServedBoard | null>;
  /** The board cannot be read. */
  failed(error: unknown): void;
};

/** Whether a window writes on the board now. */
export async function isWritten(locks: LockManager, boardId: string): Promise<boolean> {
  const { held = [] } = await locks.query();
  return held.some(({ name }) => name === lockName(boardId));
}

/** Writes on a board as soon as no other window does, and follows that one until then. */
export function openBoardHere(needs: BoardHereNeeds): BoardHere {
  const { boardId, device, database, clock, locks, mayLetGo, serve, failed } = needs;
  const stored = { boardId, device, database, clock };
  const life = createLife();
  const listeners = createListeners('board here');
  let board: Board | null = null;
  let own: BoardSession | null = null;
  let served: ServedBoard | null = null;
  /** Ends the wait for the other window. */
  let waiting = new AbortController();
  let needsSpace = false;

  const line = openWindowLine(boardId, clock, {
    changed: () => refresh(),
    isWriting: () => own !== null,
    mayLetGo,
    letGo: () => own?.close(),
  });
  life.onClose(line.close);
  let refresh = () => {};

  function take(next: Board, session: BoardSession | null): void {
    [board, own, served, needsSpace] = [next, session, null, false];
    listeners.tell();
  }

  function onFull(): void {
    needsSpace = true;
    listeners.tell();
  }

  async function follow(): Promise<() => void> {
    const follower = await openFollower(stored);
    life.onClose(follower.close);
    refresh = () => follower.refresh().catch((error) => follower.isClosed || failed(error));
    take(follower, null);
    return () => {
      refresh = () => {};
      void follower.close();
    };
  }

  async function write(steal: boolean, wait: AbortController): Promise<void> {
    const signal = AbortSignal.any([life.signal, wait.signal]);
    const space = { clock, signal, onFull };
    // on a full disk the engine opens the database for no one, not even for reading
    const isFollowed = !steal && (await isWritten(locks, boardId));
    const stopFollowing = isFollowed ? await onceThereIsSpace(follow, space) : () => {};
    const open = () => openWriter({ ...stored, locks, signal, steal });
    const session = await onceThereIsSpace(open, space).finally(stopFollowing);
    life.onClose(session.close);
    await needs.restore?.(session);
    if (!life.current()) return;
    take(session, session);
    session.subscribe(() => life.current() && line.tellChanged());
    // another window has taken it, or it has ended and is opened for reading
    session.onClose(() => begin(false));
    const serving = await serve(session);
    if (own !== session || !serving) return;
    served = serving;
    listeners.tell();
  }

  function begin(steal: boolean): void {
    if (!life.current()) return;
    const wait = new AbortController();
    waiting = wait;
    write(steal, wait).catch((error) => life.current() && !wait.signal.aborted && failed(error));
  }

  const isMoved = needs.isMoved === true;
  if (needs.after) void needs.after.then(() => begin(isMoved));
  else begin(isMoved);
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
    get needsSpace() {
      return needsSpace;
    },
    onChange: listeners.add,
    async editHere() {
      if (own || !(await line.askToWrite())) return own !== null;
      // of several windows that wait, the one in which the person pressed the button gets the board
      waiting.abort();
      begin(true);
      return true;
    },
  };
}
