import { deriveClientId, devicePrefix, ID_BUDGET, isCounter, nextIdAfterReloadOrGap } from '../encoding/client-ids.ts';
import type { BoardCounters } from '../store/board-rows.ts';
import type { BoardRows } from '../store/rows.ts';
import type { WriterHold } from '../view.ts';

export type WriterIdentity = { readonly k: number; readonly writerHold: WriterHold | null };

/**
 * Chooses the counter under which a device goes on that may have written more than it knows of: in another window, or before it lost its
 * last rows. Two edits under one clock would divide the board for good. Needs the stores `clients` and `voided`.
 */
export async function nextWriterIdentity(
  rows: BoardRows,
  { boardId, k, currentEpoch, countedIdsByEpoch, lastIdByEpoch }: BoardCounters,
  device: string,
): Promise<WriterIdentity> {
  const counted = countedIdsByEpoch[currentEpoch] ?? [];
  const last = lastIdByEpoch[currentEpoch] ?? null;
  if (counted.length < ID_BUDGET && last === null) {
    let next = k;
    do {
      if (!isCounter(next + 1)) return { k, writerHold: 'counter-exhausted' };
      next = nextIdAfterReloadOrGap(next);
    } while (await isTakenByOthers(rows, boardId, device, next));
    return { k: next, writerHold: null };
  }
  const isSound = counted.length === ID_BUDGET && last !== null && counted.includes(last);
  if (!isSound) return { k, writerHold: 'last-id-catchup' };
  const voided = await rows.get('voided', deriveClientId(boardId, device, last));
  return { k: last, writerHold: voided ? 'voided-last-id' : 'last-id-catchup' };
}

/**
 * Whether another device uses the id already. With much patience, a member can find a key whose ids meet those of another device: the first
 * to write has them.
 */
export async function isTakenByOthers(rows: BoardRows, boardId: string, device: string, k: number): Promise<boolean> {
  const client = await rows.get('clients', deriveClientId(boardId, device, k));
  return client !== undefined && client.devicePrefix !== devicePrefix(device);
}

/** Gives a test for the client ids of this device. */
export function createOwnClients(boardId: string, device: string): (clientId: number, k: number) => boolean {
  const known = new Set<number>();
  let next = 0;
  return (clientId, k) => {
    for (; next <= k; next++) known.add(deriveClientId(boardId, device, next));
    return known.has(clientId);
  };
}

/** Whether an edit of this device is from before its document was built anew. */
export const isRetired = (ks: readonly number[], { retiredBelowK = 0 }: BoardCounters): boolean =>
  ks.length > 0 && ks.every((k) => isCounter(k) && k < retiredBelowK);
