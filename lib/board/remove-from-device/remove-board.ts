import { type Clock, nowSeconds } from '../../flow/clock.ts';
import type { Lock } from '../../flow/lock.ts';
import { lockName } from '../session/board-session.ts';
import type { BoardRow } from '../store/board-rows.ts';
import { DEVICE_ROWS, deviceRowsOf } from '../store/device-rows.ts';
import { noteCounter } from '../store/last-counter.ts';
import type { PlosketDatabase } from '../store/open-database.ts';
import type { BoardRows } from '../store/rows.ts';
import { STORE_NAMES } from '../store/schema.ts';
import type { BatchRow, OutboxEntry } from '../store/sent-rows.ts';

export type OwnedBoard = { readonly boardId: string; readonly person: string };

type RemovalNeeds = { readonly database: PlosketDatabase; readonly clock: Clock; readonly lock: Lock };

/** Tells the person's programs later that the board was here. */
export const boardRemovedKey = ({ person, boardId }: OwnedBoard): string => `ui:board-removed:${person}:${boardId}`;

/**
 * Removes a board that has ended, or that the person leaves. Windows that have it open close it before. Gives how many changes reached no
 * relay: they are lost now, so the person is asked first, with `countUnsentChanges`.
 */
export async function removeBoardFromDevice({ database, clock, lock }: RemovalNeeds, owned: OwnedBoard) {
  const { boardId, person } = owned;
  return lock(lockName(boardId), () =>
    database.write(STORE_NAMES, async (all) => {
      const rows = all.ofBoard(boardId);
      const board = await rows.get('boards');
      const own = board && ownerOf(board);
      if (!own || own.person !== person) throw new Error('This board is not on this device');
      const isKept = !board.ended && !board.joinPhase;
      if (isKept) throw new Error('Close this board before you remove it from this device');
      const unsentChanges = board.ended?.unsentChanges ?? (await countUnsentChanges(rows));
      const { k = 0 } = (await rows.get('counters')) ?? {};
      await deleteBoardRows(rows, owned);
      const kind = board.ended?.kind ?? 'left-local';
      const at = nowSeconds(clock);
      await rows.device.put({ id: boardRemovedKey(owned), boardId, person, kind, at, device: own.device, k });
      return { unsentChanges };
    }),
  );
}

/** All that this device has of a board. Needs every store. */
export async function deleteBoardRows(rows: BoardRows, { boardId, person }: OwnedBoard): Promise<void> {
  const counters = await rows.get('counters');
  if (counters) await noteCounter(rows.device, counters);
  for (const store of STORE_NAMES) if (store !== 'device' && store !== 'outbox') await rows.deleteAll(store);
  for (const { id } of await rows.outbox.all()) await rows.outbox.delete(id);
  for (const kind of DEVICE_ROWS) {
    if (!kind.goesWithBoard) continue;
    const beginning = deviceRowsOf(kind, { boardId, person });
    if (kind.goesWithBoard === true) await rows.device.deleteStartingWith(beginning);
    else {
      const found = await rows.device.startingWith(beginning);
      for (const row of found) if (row.boardId === boardId) await rows.device.delete(row.id);
    }
  }
}

/** How many changes of this device no relay can have. Needs the stores `batches` and `outbox`. */
export const countUnsentChanges = async (rows: BoardRows): Promise<number> =>
  countWaiting(await rows.outbox.all(), (await rows.all('batches')).filter(mayBeOut));

/** Counts the edits that are in none of these batches. Edits that others have already, and that go out once more, do not count. */
export function countWaiting(outbox: readonly OutboxEntry[], except: readonly BatchRow[]): number {
  const batches = new Set<string | null>(except.map(({ batchId }) => batchId));
  return outbox.filter(({ batchId, resend }) => !resend && !batches.has(batchId)).length;
}

/** Whether a relay may have some of the batch. */
export const mayBeOut = ({ variants, refusedBy = [] }: BatchRow): boolean =>
  Object.entries(variants).some(([relay, each]) =>
    each
      .flat()
      .some(
        ({ returnedBy, possiblyPublished }) =>
          returnedBy.length > 0 || (possiblyPublished && !refusedBy.includes(relay)),
      ),
  );

function ownerOf({ joinPhase, joinedPerson, joinedDevice, creator, device }: BoardRow) {
  const [person, own] = joinPhase ? [joinedPerson, joinedDevice] : [creator, device];
  return person && own ? { person, device: own } : null;
}
