/*
 * Keeps one open instance for each board id in a map, so that showing a board again gives the same
 * one. Boards are opened on request or because their outbox still holds something, and each is
 * served over the network through its session. They stay open until they fail or the whole set is
 * closed.
 */
import type { BoardPerson, BoardSession } from '../../../lib/board/ports.ts';
import { serveBoard } from '../../../lib/board/serve-board.ts';
import type { OpenBoard } from '../../../lib/board/session/board-session.ts';
import { createLife } from '../../../lib/flow/life.ts';
import { type BoardHere, openBoardHere } from './board-here.ts';
import type { OpenBoardRelays } from './network.ts';

export type OpenBoardsNeeds = Omit<OpenBoard, 'boardId'> & {
  readonly person: BoardPerson;
  readonly locks: LockManager;
  readonly openRelays: OpenBoardRelays;
  /** The board cannot be read, and is no longer open. */
  failed(boardId: string, error: unknown): void;
};

/** The boards that are open in this window. They stay so when the person looks at something else: what they wrote is on its way. */
export type OpenBoards = {
  open(boardId: string): BoardHere;
  /** Opens those on which something waits that nobody else has yet. */
  sendWaiting(boardIds: readonly string[]): Promise<void>;
  readonly areSaving: boolean;
  close(): Promise<void>;
};

export function createOpenBoards(needs: OpenBoardsNeeds): OpenBoards {
  const { person, database, device, clock, locks, openRelays, failed } = needs;
  const life = createLife();
  const boards = new Map<string, BoardHere>();

  function serve(session: BoardSession): void {
    const wakeWith = (wake: () => void) => {
      // Back online or visible again is a good moment to try at once. The visibility event fires
      // on the document and bubbles up to the window; the session's signal removes both listeners.
      for (const event of ['online', 'visibilitychange']) {
        window.addEventListener(event, wake, { signal: session.signal });
      }
    };
    serveBoard(session, {
      person,
      database,
      clock,
      openRelays,
      random: Math.random,
      fetch: (...request) => window.fetch(...request),
      isOnline: () => navigator.onLine,
    })
      .then(wakeWith)
      .catch((error) => session.current() && console.warn('boards: nothing is sent or received:', error));
  }

  function open(boardId: string): BoardHere {
    // A second instance of the same board would work beside the first, so a known one is given
    // back.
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
        // Taken out first, so that opening the board again later makes a fresh instance instead of
        // returning the failed one.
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
    async sendWaiting(boardIds) {
      for (const boardId of boardIds) {
        // Reads the outbox without opening the board, so boards with nothing to send stay closed.
        const waiting = await database.read(['outbox'], (rows) => rows.ofBoard(boardId).outbox.all());
        if (waiting.length > 0) open(boardId);
      }
    },
    get areSaving() {
      // Boards that are not ours, or have no board loaded yet, do not count as saving.
      return [...boards.values()].some(({ board, isOurs }) => isOurs && board?.snapshot().status === 'saving');
    },
    close: life.close,
  };
}
