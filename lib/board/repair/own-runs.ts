import * as Y from 'yjs';
import { deriveClientId, devicePrefix, ID_BUDGET, nextIdAfterReloadOrGap } from '../encoding/client-ids.ts';
import type { BoardTurn } from '../ports.ts';
import { isTakenByOthers } from '../receive/identities.ts';
import type { ReplayRun } from './replay.ts';

/**
 * Chooses the counter under which a device writes its edits anew. An epoch has only so many: when they are used up, it is the last of them.
 */
export async function nextCounter({ rows, counters }: BoardTurn, device: string): Promise<number> {
  const { boardId, currentEpoch, countedIdsByEpoch, lastIdByEpoch } = counters;
  const counted = countedIdsByEpoch[currentEpoch] ?? [];
  if (counted.length >= ID_BUDGET) {
    const last = lastIdByEpoch[currentEpoch] ?? null;
    if (last === null || !counted.includes(last)) throw new Error('Stored last id budget is inconsistent');
    return last;
  }
  let k = nextIdAfterReloadOrGap(counters.k);
  while (await isTakenByOthers(rows, boardId, device, k)) k = nextIdAfterReloadOrGap(k);
  return k;
}

type RunsToStore = {
  readonly device: string;
  readonly k: number;
  /** Holds the runs. It takes the place of the board's document. */
  readonly doc: Y.Doc;
  readonly runs: readonly ReplayRun[];
  readonly nowMs: number;
};

/** Stores a document with edits that were made anew, as if they had just been written. Needs `RUN_STORES`. */
export async function storeRuns(turn: BoardTurn, { device, k, doc, runs, nowMs }: RunsToStore): Promise<void> {
  const { rows, counters } = turn;
  const { boardId, currentEpoch: epoch, nextDocSeq } = counters;
  const clientId = deriveClientId(boardId, device, k);
  const hold = (await rows.get('boards'))?.creationPhase ? 'epoch-record' : null;
  for (const [index, { bytes, start, end }] of runs.entries()) {
    const seq = nextDocSeq + index;
    const own = { boardId, seq, epoch, bytes, devicePubkey: device, k, clientId, start, end } as const;
    await rows.put('docUpdates', { ...own, origin: 'local' });
    await rows.outbox.add({ boardId, docSeq: seq, bytes, k, hi: end, queuedAt: nowMs, hold, batchId: null });
  }
  const hi = Y.getState(doc.store, clientId);
  const client = await rows.get('clients', clientId);
  const madeEpochs = [...new Set(client?.madeEpochs).add(epoch)];
  const postedEpochs = client?.postedEpochs ?? [];
  await rows.put('hi', { boardId, k, hi });
  await rows.put('seen', { boardId, epoch, clientId, hi });
  await rows.put('clients', { boardId, clientId, devicePrefix: devicePrefix(device), madeEpochs, postedEpochs });
  const next = nextDocSeq + runs.length;
  await rows.put('docState', { boardId, bytes: Y.encodeStateAsUpdate(doc), throughSeq: next - 1 });
  turn.save({ nextDocSeq: next, k, writerHold: null });
  turn.reload();
}

export const RUN_STORES = ['boards', 'clients', 'docState', 'docUpdates', 'hi', 'outbox', 'seen'] as const;
