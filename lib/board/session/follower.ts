import * as Y from 'yjs';
import { createLife, type Life } from '../../flow/life.ts';
import { openBoardDocument } from '../document/board-document.ts';
import type { Board } from '../ports.ts';
import type { BoardCounters } from '../store/board-rows.ts';
import type { OpenBoard } from './board-session.ts';
import { createBoardScreen } from './board-view.ts';
import { WriterFenceError } from './errors.ts';
import { applyAll, BOARD_STORES, readBoard } from './load-document.ts';
import { createTurns } from './turns.ts';

/** A board on which another window writes. */
export type BoardFollower = Board &
  Life & {
    /** Takes over what that window has stored since. */
    refresh(): Promise<void>;
  };

export async function openFollower({ boardId, device, database, clock }: OpenBoard): Promise<BoardFollower> {
  const life = createLife();
  life.onClose(database.onClosed(() => void life.close()));
  const read = (known?: BoardCounters) =>
    database.read(BOARD_STORES, (all) => readBoard(all.ofBoard(boardId), device, known));
  const open = (rows: Awaited<ReturnType<typeof read>>) => {
    const { counters, facts } = rows;
    return { counters, facts, board: openBoardDocument(clock, applyAll(new Y.Doc(), rows)) };
  };
  const stored = open(await read());
  const screen = createBoardScreen({ stored, clock, isReadOnly: () => true });
  const turns = createTurns(life);

  async function refresh(): Promise<void> {
    const rows = await read(stored.counters);
    if (rows.state) Object.assign(stored, open(rows));
    else {
      const { counters, facts } = rows;
      applyAll(stored.board.doc, rows);
      Object.assign(stored, { counters, facts });
    }
    screen.show({});
  }

  return {
    boardId,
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
    dispatch: async () => {
      throw new WriterFenceError();
    },
    refresh: () => turns.run(refresh),
  };
}
