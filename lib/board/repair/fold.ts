import * as Y from 'yjs';
import { nowSeconds } from '../../flow/clock.ts';
import { deriveClientId, ID_BUDGET } from '../encoding/client-ids.ts';
import { encodeLiveStructs } from '../receive/analyse.ts';
import type { ReceiveNeeds } from '../receive/context.ts';
import { isOwnEdit } from '../send/batches.ts';
import { WriterFenceError, WriterHoldError } from '../session/errors.ts';
import { isPersonsBoard, readCredential } from '../session/installation.ts';
import { documentDigest } from '../snapshot/check-state.ts';
import type { BoardCounters, BoardRow } from '../store/board-rows.ts';
import type { BoardRows } from '../store/rows.ts';
import type { StoreName } from '../store/schema.ts';
import type { OutboxEntry } from '../store/sent-rows.ts';
import { judgeIntentReplay } from './judge-intent.ts';
import { collectReplayIntents } from './own-intents.ts';
import { nextCounter, RUN_STORES, storeRuns } from './own-runs.ts';
import { replayIntents } from './replay.ts';

const STORES = [...RUN_STORES, 'device', 'inbox', 'voided'] as const satisfies readonly StoreName[];

/**
 * Others take edits of a device under so many client ids in an epoch, and no more. When those that wait to be sent would need too many, they
 * are written anew under one id. Nothing changes on the board. The same frees a device that had to find its own last edits first. Says
 * whether there was anything to do.
 */
export function foldUnsentIds({ session, clock }: ReceiveNeeds, person: string): Promise<boolean> {
  const { device } = session;
  return session.turn(STORES, async (turn) => {
    const { rows, counters, doc } = turn;
    const { boardId, currentEpoch: epoch, writerHold } = counters;
    const board = await rows.get('boards');
    if (!board || !mayFold(board, counters, person, device)) throw new WriterFenceError();

    const counted = counters.countedIdsByEpoch[epoch] ?? [];
    const unsent = (await rows.outbox.all()).filter(({ k, resend }) => !resend && !counted.includes(k));
    const folded = new Set(unsent.map(({ k }) => k));
    if (counted.length + folded.size <= ID_BUDGET && !writerHold) return false;
    await readCredential(rows, person, device, nowSeconds(clock));
    if (unsent.some(({ batchId }) => batchId !== null)) throw new Error('A staged id cannot be folded');

    const k = await nextCounter(turn, device);
    const clientId = deriveClientId(boardId, device, k);
    await assertComplete(rows, clientId, device);
    const clientIds = new Set([...folded].map((each) => deriveClientId(boardId, device, each)));
    const without = withoutClients(doc, clientIds);
    try {
      // a device that goes on below its highest clock writes other edits in their place
      if (Y.getState(without.store, clientId) < ((await rows.get('hi', k))?.hi ?? 0))
        throw new WriterHoldError('last-id-catchup');
      without.clientID = clientId;
      const edits = (await rows.all('docUpdates'))
        .filter(isOwnEdit)
        .filter((edit) => folded.has(edit.k) && edit.foldedInto === undefined);
      const runs = writeAnew(doc, without, edits);
      await forgetFolded(rows, unsent, clientIds, epoch);
      for (const edit of edits) await rows.put('docUpdates', { ...edit, foldedInto: k });
      await storeRuns(turn, { device, k, doc: without, runs, nowMs: clock.nowMs() });
      return true;
    } finally {
      without.destroy();
    }
  });
}

function mayFold(board: BoardRow, counters: BoardCounters, person: string, device: string): boolean {
  const { keeperRekeyHold, epochEntry, writerHold } = counters;
  const isHeld = typeof keeperRekeyHold?.intentId === 'string' || Boolean(epochEntry);
  return isPersonsBoard(board, person, device) && !isHeld && (!writerHold || writerHold === 'last-id-catchup');
}

async function assertComplete(rows: BoardRows, clientId: number, device: string): Promise<void> {
  if (await rows.get('voided', clientId)) throw new WriterHoldError('voided-last-id');
  const isMissing = (await rows.all('inbox')).some((row) => row.device === device);
  if (isMissing) throw new WriterHoldError('last-id-catchup');
}

/** The document without everything that was written under these client ids. */
function withoutClients(doc: Y.Doc, clientIds: ReadonlySet<number>): Y.Doc {
  const { structs } = Y.decodeUpdate(Y.encodeStateAsUpdate(doc));
  const others = encodeLiveStructs(structs.filter(({ id }) => !clientIds.has(id.client)));
  const copy = new Y.Doc();
  if (others) Y.applyUpdate(copy, others);
  if (copy.store.pendingStructs || copy.store.pendingDs) {
    copy.destroy();
    throw new Error('Unsent id fold has dependencies');
  }
  return copy;
}

function writeAnew(old: Y.Doc, current: Y.Doc, edits: Parameters<typeof collectReplayIntents>[0]['edits']) {
  const { intents, unrestorable } = collectReplayIntents({ old, current, edits, isDead: () => false });
  const context = { wasKnown: () => true, isOwn: () => true, creatorOf: () => '' };
  const placed = intents.flatMap((intent) => {
    const verdict = judgeIntentReplay(current, intent, context);
    if (verdict.status === 'wait') throw new Error('Unsent id fold has unresolved intents');
    return verdict.status === 'apply' ? [{ intent, container: verdict.container }] : [];
  });
  if (unrestorable > 0) throw new Error('Unsent id fold has unresolved intents');
  const { runs, tooLarge } = replayIntents(current, placed);
  if (tooLarge.length > 0 || documentDigest(current) !== documentDigest(old)) {
    throw new Error('Unsent id fold did not preserve board values');
  }
  return runs;
}

async function forgetFolded(
  rows: BoardRows,
  unsent: readonly OutboxEntry[],
  clientIds: ReadonlySet<number>,
  epoch: number,
): Promise<void> {
  for (const { id } of unsent) await rows.outbox.delete(id);
  for (const clientId of clientIds) {
    await rows.delete('seen', epoch, clientId);
    const client = await rows.get('clients', clientId);
    const madeEpochs = client?.madeEpochs.filter((each) => each !== epoch) ?? [];
    if (client) await rows.put('clients', { ...client, madeEpochs });
  }
}
