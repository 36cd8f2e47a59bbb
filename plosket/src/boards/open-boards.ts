import type { BoardPerson, BoardSession } from '../../../lib/board/ports.ts';
import { type ServedBoard, serveBoard } from '../../../lib/board/serve-board.ts';
import type { OpenBoard } from '../../../lib/board/session/board-session.ts';
import { isShared } from '../../../lib/board/session/installation.ts';
import { removeBoardFromDevice } from '../../../lib/board/store/remove-board.ts';
import { createLife } from '../../../lib/flow/life.ts';
import type { Lock } from '../../../lib/flow/lock.ts';
import { type BoardHere, openBoardHere } from './board-here.ts';
import type { OpenBoardRelays } from './network.ts';
import { rememberBoardName } from './own-boards.ts';
import type { SavedBoards } from './saved-boards.ts';
import { untilShared } from './share-board.ts';

export type OpenBoardsNeeds = Omit<OpenBoard, 'boardId'> & {
  readonly person: BoardPerson;
  readonly locks: LockManager;
  readonly openRelays: OpenBoardRelays;
  readonly saved: Pick<SavedBoards, 'keep'>;
  /** The board cannot be read, and is no longer open. */
  failed(boardId: string, error: unknown): void;
};

/** The boards that are open in this window. They stay so when the person looks at something else: what they wrote is on its way. */
export type OpenBoards = {
  open(boardId: string): BoardHere;
  /** Takes a board off this device, with all that was never sent. */
  remove(boardId: string): Promise<void>;
  /** Opens those on which something waits that nobody else has yet, and those that the person's list lacks. */
  sendWaiting(boardIds: readonly string[]): Promise<void>;
  readonly areSaving: boolean;
  close(): Promise<void>;
};

export function createOpenBoards(needs: OpenBoardsNeeds): OpenBoards {
  const { person, database, device, clock, locks, openRelays, saved, failed } = needs;
  const life = createLife();
  const boards = new Map<string, BoardHere>();

  async function serve(session: BoardSession): Promise<ServedBoard | null> {
    try {
      await untilShared(session);
      if (!session.current()) return null;
      saved.keep(session);
      // nobody may have looked at it yet
      const { name } = session.snapshot();
      if (name) await rememberBoardName(database, session.boardId, name);
      const served = await serveBoard(session, {
        person,
        database,
        clock,
        openRelays,
        random: Math.random,
        fetch: (...request) => window.fetch(...request),
        isOnline: () => navigator.onLine,
      });
      for (const event of ['online', 'visibilitychange']) {
        window.addEventListener(event, () => served?.wake(), { signal: session.signal });
      }
      return served;
    } catch (error) {
      if (session.current()) console.warn('boards: nothing is sent or received:', error);
      return null;
    }
  }

  function open(boardId: string): BoardHere {
    const known = boards.get(boardId);
    if (known) return known;
    const here = openBoardHere({
      boardId,
      device,
      database,
      clock,
      locks,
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
      const lock = ((name, work) => locks.request(name, { steal: true }, work)) as Lock;
      await removeBoardFromDevice({ database, clock, lock }, { boardId, person: person.pubkey });
    },
    async sendWaiting(boardIds) {
      for (const boardId of boardIds) {
        const isWaiting = await database.read(['boards', 'outbox'], async (all) => {
          const rows = all.ofBoard(boardId);
          const board = await rows.get('boards');
          const isUnsaved = board?.stash?.phase === 'pending' && isShared(board);
          return isUnsaved || (await rows.outbox.all()).length > 0;
        });
        if (isWaiting) open(boardId);
      }
    },
    get areSaving() {
      return [...boards.values()].some(({ session }) => session?.snapshot().status === 'saving');
    },
    close: life.close,
  };
}
