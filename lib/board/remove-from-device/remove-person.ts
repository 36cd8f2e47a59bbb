import { isHexKey } from '../../check.ts';
import type { Clock } from '../../flow/clock.ts';
import type { BoardRow } from '../store/board-rows.ts';
import { DEVICE_ROWS } from '../store/device-rows.ts';
import type { PlosketDatabase } from '../store/open-database.ts';
import { STORE_NAMES } from '../store/schema.ts';
import { boardRemovedKey, countUnsentChanges, deleteBoardRows } from './remove-board.ts';

type Removal = { readonly database: PlosketDatabase; readonly clock: Pick<Clock, 'nowMs'>; readonly person: string };

const isOf = ({ creationPhase, creator, joinedPerson }: BoardRow, person: string) =>
  (creationPhase ? creator : joinedPerson) === person;

/**
 * How many boards the person has here, and how many of their changes no relay can have. `isChanging` says whether one of the boards is still
 * to get another key, or to close for all members.
 */
export const countOwnBoards = (database: PlosketDatabase, person: string) =>
  database.read(['batches', 'boards', 'counters', 'outbox'], async (all) => {
    const own = (await all.boards()).filter((board) => isOf(board, person));
    const unsent = await Promise.all(own.map(({ boardId }) => countUnsentChanges(all.ofBoard(boardId))));
    const standing = await Promise.all(
      own.filter(({ ended }) => !ended).map(({ boardId }) => all.ofBoard(boardId).get('counters')),
    );
    const isChanging = standing.some((counters) => Boolean(counters?.keeperRekeyHold || counters?.closeRequested));
    return { boards: own.length, unsent: unsent.reduce((sum, count) => sum + count, 0), isChanging };
  });

/**
 * Removes all boards of a person who signs out and wants to leave nothing of them here: all of it goes, or nothing. Windows that still have
 * one open write nothing more. Gives how many boards there were. They show again under "Find your boards".
 */
export function removeSignedOutBoards({ database, clock, person }: Removal): Promise<number> {
  if (!isHexKey(person)) throw new Error('Invalid sign-out identity');
  return database.write(STORE_NAMES, async (all) => {
    const own = (await all.boards()).filter((board) => isOf(board, person));
    for (const { boardId } of own) {
      await deleteBoardRows(all.ofBoard(boardId), { boardId, person });
      const id = boardRemovedKey({ person, boardId });
      await all.device.put({ id, boardId, person, removedAt: clock.nowMs() });
    }
    for (const { begins, goesWithPerson } of DEVICE_ROWS) {
      if (goesWithPerson) await all.device.deleteStartingWith(`${begins}${person}`);
    }
    return own.length;
  });
}
