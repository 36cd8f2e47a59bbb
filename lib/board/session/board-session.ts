import type { Clock } from '../../flow/clock.ts';
import { createLife, type Life } from '../../flow/life.ts';
import { createListeners } from '../../flow/listeners.ts';
import { messageOf } from '../../message-of.ts';
import { onceThereIsSpace } from '../../storage/full-disk.ts';
import type { BoardCommand } from '../commands.ts';
import { isEditTooLarge } from '../document/edit-size.ts';
import type { ActivityNote, AlsoWritten, BoardChange, BoardSession, EditWriter } from '../ports.ts';
import type { PlosketDatabase } from '../store/open-database.ts';
import { createBoardScreen, type Doing } from './board-view.ts';
import { type Committer, commitLocal, prepareCommit } from './commit.ts';
import { commandChange } from './dispatch.ts';
import { claimFence } from './fence.ts';
import { openStoredBoard } from './stored-board.ts';
import { createTurns } from './turns.ts';

export type OpenBoard = {
  readonly boardId: string;
  /** The public key of this device. */
  readonly device: string;
  readonly database: PlosketDatabase;
  readonly clock: Clock;
};

export type OpenWriter = OpenBoard & {
  readonly locks: LockManager | undefined;
  /** Whether to take the board from another window that writes on it. */
  readonly steal?: boolean;
  /** Ends the wait for the other window. */
  readonly signal?: AbortSignal;
};

/** Opens a board for writing, once no other window writes on it. The session closes when another window takes the board. */
export async function openWriter(open: OpenWriter): Promise<BoardSession> {
  const { boardId, locks, steal = false, signal } = open;
  if (!locks) throw new Error('Web Locks unavailable; a board writer cannot be opened safely');
  const life = createLife();
  const released = new Promise<void>((release) => life.onClose(release));
  return new Promise((resolve, reject) => {
    const write = async () => {
      resolve(await createWriter(open, life));
      await released;
    };
    const options = steal ? { steal } : signal ? { signal } : {};
    locks.request(lockName(boardId), options, write).catch((error) => {
      reject(error);
      return life.close();
    });
  });
}

export const lockName = (boardId: string) => `plosket-board-${boardId}`;

async function createWriter(open: OpenWriter, life: Life): Promise<BoardSession> {
  const { boardId, device, database, clock, steal = false } = open;
  const writer = crypto.randomUUID();
  const edits = createListeners<[EditWriter]>('edits of a board');
  const changes = createListeners('changes of a board');
  const lost = () => void life.close();
  life.onClose(database.onClosed(lost));
  await claimFence({ database, boardId, device, writer, isTaken: steal });
  const stored = await openStoredBoard({
    boardId,
    device,
    database,
    clock,
    writer,
    changed(stored) {
      screen.showStored(stored);
      if (stored.hasWritten) changes.tell();
    },
    edited: edits.tell,
    lost,
  });
  const screen = createBoardScreen({ stored, clock, isReadOnly: () => !life.current() });
  life.signal.addEventListener('abort', () => screen.show({}));
  const turns = createTurns(life);
  life.onClose(turns.settled);
  /** The disk is full: the last change waits for space, and this is the error that others get meanwhile. */
  let noSpace: unknown = null;

  const onFull = (error: unknown) => {
    noSpace = error;
    screen.show({ hasNoSpace: true });
  };
  const committer: Committer = {
    stored,
    device,
    clock,
    onceThereIsSpace: (write) => onceThereIsSpace(write, { clock, signal: life.signal, onFull }),
  };

  async function commit(change: BoardChange, also?: AlsoWritten, then?: Partial<Doing>) {
    await prepareCommit(committer);
    screen.show({ isSaving: true });
    try {
      const result = await commitLocal(committer, change, also);
      screen.show({ ...then, isSaving: false, hasNoSpace: false, error: null });
      return result;
    } catch (error) {
      screen.show({ isSaving: false, hasNoSpace: false, error: isEditTooLarge(error) ? null : messageOf(error) });
      throw error;
    } finally {
      noSpace = null;
    }
  }

  async function dispatch(command: BoardCommand, note?: ActivityNote) {
    if (stored.counters.closeRequested) throw new Error('This board is closing');
    const isUndone = command.type === 'undo';
    const { hasUndo, hasRedo } = screen.undoable();
    if ((isUndone && !hasUndo) || (command.type === 'redo' && !hasRedo)) return {};
    return commit(commandChange(command, note, stored.facts), undefined, { isUndone });
  }

  return {
    boardId,
    device,
    get isClosed() {
      return !life.current();
    },
    signal: life.signal,
    current: life.current,
    onClose: life.onClose,
    close: life.close,
    snapshot: screen.snapshot,
    subscribe: screen.subscribe,
    dismissReplaced: screen.dismissReplaced,
    onEdit: edits.add,
    onChange: changes.add,
    // a second change would wait unseen
    dispatch: async (command, note) => {
      if (noSpace) throw noSpace;
      return turns.run(() => dispatch(command, note), 'first');
    },
    commit: (change, also) => turns.run(() => commit(change, also)),
    turn: (stores, step, how) => turns.run(() => stored.write(stores, step, how)),
  };
}
