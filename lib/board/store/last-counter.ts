import { isWholeNumber } from '../../check.ts';
import { isCounter } from '../encoding/client-ids.ts';
import type { BoardCounters } from './board-rows.ts';
import type { DeviceRows } from './rows.ts';

// names the board alone: the next person who uses it on this device writes under the same client ids
const rowId = (boardId: string) => `last-counter:${boardId}`;

/** For a board that leaves this device. Should it come back, nothing may be written once more under the ids that were used here. */
export async function noteCounter(device: DeviceRows, { boardId, k }: Pick<BoardCounters, 'boardId' | 'k'>) {
  const known = await device.get(rowId(boardId));
  const last = isWholeNumber(known?.k) ? Math.max(known.k, k) : k;
  await device.put({ id: rowId(boardId), k: last });
}

/** The first counter under which this device has written nothing on the board. */
export async function firstFreeCounter(device: DeviceRows, boardId: string): Promise<number> {
  const last = (await device.get(rowId(boardId)))?.k;
  if (!isWholeNumber(last)) return 0;
  if (!isCounter(last + 1)) throw new Error('This device has no place left on this board');
  return last + 1;
}
