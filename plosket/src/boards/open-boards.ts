import { type AttachmentController, createAttachmentController } from '../../../lib/board/files/controller.ts';
import { OWED_STORES, owesKeeperChange } from '../../../lib/board/keeper/owed.ts';
import type { BoardPerson, BoardSession } from '../../../lib/board/ports.ts';
import type { RelayPace } from '../../../lib/board/relays/budget.ts';
import { removeBoardFromDevice } from '../../../lib/board/remove-from-device/remove-board.ts';
import { type ServedBoard, serveBoard } from '../../../lib/board/serve-board.ts';
import type { OpenBoard } from '../../../lib/board/session/board-session.ts';
import { isShared } from '../../../lib/board/session/installation.ts';
import { type DeviceBoard, rememberBoardName } from '../../../lib/board/store/boards-here.ts';
import { uploadsOf } from '../../../lib/board/waiting-files/waiting-file.ts';
import { fetchWithProgress } from '../../../lib/files/fetch-with-progress.ts';
import type { KeptFileStore } from '../../../lib/files/kept-files.ts';
import { createLife } from '../../../lib/flow/life.ts';
import { createListeners } from '../../../lib/flow/listeners.ts';
import type { Lock } from '../../../lib/flow/lock.ts';
import { type BoardHere, type BoardHereNeeds, openBoardHere } from './board-here.ts';
import { keepFirstLook } from './kept-look.ts';
import type { OpenBoardRelays } from './network.ts';
import type { PageHolds } from './page-holds.ts';
import type { SavedBoards } from './saved-boards.ts';
import { untilBoard, untilNamed } from './until-board.ts';

export type OpenBoardsNeeds = Omit<OpenBoard, 'boardId'> & {
  readonly person: BoardPerson;
  readonly locks: LockManager;
  readonly lock: Lock;
  readonly fetch: typeof fetch;
  readonly keptFiles: KeptFileStore;
  readonly openRelays: OpenBoardRelays;
  readonly pace: RelayPace;
  readonly saved: Pick<SavedBoards, 'keep'>;
  /** Whether another window may take a board that is open here. */
  mayLetGo(boardId: string): boolean;
  /** Brings back what the person was writing on a board. */
  restore(session: BoardSession): Promise<void>;
  /** The board cannot be read, and is no longer open. */
  failed(boardId: string, error: unknown): void;
};

/** The boards that are open in this window. They stay so when the person looks at something else: what they wrote is on its way. */
export type OpenBoards = {
  /** A board that was moved here from another window is written here from then on. */
  open(boardId: string, how?: Pick<BoardHereNeeds, 'isMoved' | 'after'>): BoardHere;
  /** Takes a board off this device, with all that was never sent. */
  remove(boardId: string): Promise<void>;
  /**
   * Opens the boards with changes that no relay has yet, those with a decision of their keeper that is still to be carried out, those that
   * the person's list lacks, and those without a name.
   */
  goOn(boards: readonly Pick<DeviceBoard, 'boardId' | 'name' | 'localOnly'>[]): Promise<void>;
  /** Calls the listener when the name of a board has become known. */
  onNamed(listener: () => void): () => void;
  /** The files on the cards of a board on which this window writes. They are uploaded whether or not the board is on screen. */
  filesOf(session: BoardSession): AttachmentController;
  /** What is under way on any of them. */
  holds(): PageHolds;
  /** Resolves when all that was asked of the open boards is done. */
  settled(): Promise<unknown>;
  close(): Promise<void>;
};

export function createOpenBoards(needs: OpenBoardsNeeds): OpenBoards {
  const { person, database, device, clock, locks, lock, fetch, keptFiles } = needs;
  const { openRelays, pace, saved, mayLetGo, restore, failed } = needs;
  const life = createLife();
  const boards = new Map<string, BoardHere>();
  const files = new Map<BoardSession, AttachmentController>();
  const named = createListeners('names of boards');

  function filesOf(session: BoardSession): AttachmentController {
    const known = files.get(session);
    if (known) return known;
    const controller = createAttachmentController({
      session,
      person: person.pubkey,
      clock,
      fetch,
      fetchWithProgress,
      isOnline: () => boards.get(session.boardId)?.served?.isOnline() ?? navigator.onLine,
      kept: keptFiles.of(person.pubkey, session.boardId),
      sendNow: () => boards.get(session.boardId)?.served?.sendNow(),
    });
    files.set(session, controller);
    session.onClose(() => void files.delete(session));
    return controller;
  }

  /** Keeps the board's name, which may never have been on screen. */
  async function keepName(session: BoardSession): Promise<void> {
    await untilNamed(session);
    if (!session.current()) return;
    try {
      await rememberBoardName(database, session.boardId, session.snapshot().name);
      named.tell();
    } catch (error) {
      if (session.current()) console.warn('boards: a name is not kept:', error);
    }
  }

  async function serve(session: BoardSession): Promise<ServedBoard | null> {
    const attachments = filesOf(session);
    keepFirstLook(session, clock);
    try {
      // only this device has the board before that, so there is nothing to send or to hear
      await untilBoard(session, ({ localOnly }) => !localOnly);
      if (!session.current()) return null;
      if (!session.snapshot().ended) saved.keep(session);
      void keepName(session);
      const served = await serveBoard(session, {
        person,
        database,
        clock,
        openRelays,
        pace,
        random: Math.random,
        fetch,
        isOnline: () => navigator.onLine,
        isVisible: () => document.visibilityState === 'visible',
        lock,
      });
      for (const event of ['online', 'visibilitychange']) {
        const wake = () => {
          served?.wake();
          attachments.wake();
        };
        window.addEventListener(event, wake, { signal: session.signal });
      }
      window.addEventListener('offline', () => served?.wake(), { signal: session.signal });
      return served;
    } catch (error) {
      if (session.current()) console.warn('boards: nothing is sent or received:', error);
      return null;
    }
  }

  /** Something of the board has not left this device, or has not reached all that it is for. */
  const isWaiting = (boardId: string): Promise<boolean> =>
    database.read(['boards', 'outbox', ...OWED_STORES], async (all) => {
      const rows = all.ofBoard(boardId);
      const board = await rows.get('boards');
      if (!board || board.ended) return false;
      const isUnsaved = board.stash?.phase === 'pending' && isShared(board);
      if (isUnsaved || (await rows.outbox.all()).length > 0 || (await owesKeeperChange(rows, boardId))) return true;
      return (await rows.device.startingWith(uploadsOf({ person: person.pubkey, boardId }))).length > 0;
    });

  function open(
    boardId: string,
    { isMoved = false, after }: Pick<BoardHereNeeds, 'isMoved' | 'after'> = {},
  ): BoardHere {
    const known = boards.get(boardId);
    if (known) return known;
    const here = openBoardHere({
      boardId,
      device,
      database,
      clock,
      locks,
      isMoved,
      after,
      mayLetGo: () => mayLetGo(boardId),
      restore,
      serve,
      failed(error) {
        boards.delete(boardId);
        void here.close();
        failed(boardId, error);
      },
    });
    boards.set(boardId, here);
    life.onClose(here.close);
    return here;
  }

  return {
    open,
    async remove(boardId) {
      await boards.get(boardId)?.close();
      boards.delete(boardId);
      // another window may have it open, too
      const steal = ((name, work) => locks.request(name, { steal: true }, work)) as Lock;
      await removeBoardFromDevice({ database, clock, lock: steal }, { boardId, person: person.pubkey });
      // the board is gone, and with it what opens them
      await keptFiles
        .forget(person.pubkey, boardId)
        .catch((error) => console.warn('boards: copies of files stay:', error));
    },
    onNamed: named.add,
    async goOn(here) {
      for (const { boardId, name, localOnly } of here) {
        // edits on a board that only this device has wait until the person shares it
        if (!name || (!localOnly && (await isWaiting(boardId)))) open(boardId);
      }
    },
    filesOf,
    holds() {
      const activities = [...files.values()].map(({ activity }) => activity());
      const views = [...boards.values()].flatMap(({ session }) => session?.snapshot() ?? []);
      return {
        saving: views.some(({ status }) => status === 'saving'),
        keeperChange: views.some(({ ended, closing, changingKey }) => !ended && (closing || changingKey)),
        encrypting: activities.some(({ encrypting }) => encrypting > 0),
        uploading: activities.some(({ uploading }) => uploading),
        downloading: activities.some(({ downloading }) => downloading > 0),
      };
    },
    // a board that has ended, or that another window has taken, takes no more turns
    settled: () => Promise.allSettled([...boards.values()].map(({ session }) => session?.turn([], async () => {}))),
    close: life.close,
  };
}
