import * as Y from 'yjs';
import { deriveClientId, isCounter } from '../encoding/client-ids.ts';
import { canonicalStateVector, decodeCanonicalStateVector, type StateVector } from '../encoding/state-vector.ts';
import type { BoardTurn } from '../ports.ts';
import { isRetired } from '../receive/identities.ts';
import { nextCounter } from '../repair/own-runs.ts';
import { isOwnEdit } from '../send/batches.ts';
import type { StoreName } from '../store/schema.ts';
import { planOwnResendCut } from './resend.ts';

export const ENTRY_STORES = [
  'batches',
  'boards',
  'clients',
  'docUpdates',
  'entered',
  'epochTransitions',
  'outbox',
  'records',
  'voided',
] as const satisfies readonly StoreName[];

export type CleanEntry = {
  /** The epoch in which this device writes from now on. */
  readonly epoch: number;
  /** Milliseconds. */
  readonly nowMs: number;
};

/**
 * The document is what the new epoch begins with. What this device has not sent yet goes out under the new key, and after that once more what
 * only the old one opens. Gives how many pieces that are.
 */
export async function enterCleanly(turn: BoardTurn, { epoch, nowMs }: CleanEntry): Promise<number> {
  const { rows, doc, counters, save } = turn;
  const { boardId } = counters;
  const at = Math.floor(nowMs / 1000);
  const before = await lastEntry(turn);
  // these are planned anew below: a device may use only so many client ids in an epoch
  for (const { id, resend: again } of await rows.outbox.all()) {
    if (again && again.fromEpoch >= before.epoch) await rows.outbox.delete(id);
  }
  const resend = { fromEpoch: before.epoch };
  for (const batch of await rows.all('batches')) {
    if (batch.closed) continue;
    for (const waiting of await rows.outbox.inBatch(batch.batchId)) {
      // what was written before the document was built anew can only be said again
      await rows.outbox.put({ ...waiting, batchId: null, ...(isRetired([waiting.k], counters) && { resend }) });
    }
    await rows.put('batches', { ...batch, closed: { at, intoEpoch: epoch } });
  }

  const { creationPhase } = (await rows.get('boards')) ?? {};
  const cuts = (await rows.all('records')).flatMap(({ view }) => (view.closing ? [view.closing] : []));
  const plan = planOwnResendCut({
    // how a new board begins goes out by its own way
    edits: (await rows.all('docUpdates')).filter(isOwnEdit).filter(({ seq }) => seq > (creationPhase ? 1 : 0)),
    entered: before.vector,
    state: Y.decodeStateVector(Y.encodeStateVector(doc)),
    cut: new Set(cuts.flatMap(({ sv }) => sv.map(([client]) => client))),
    unsent: new Set((await rows.outbox.all()).map(({ docSeq }) => docSeq)),
  });
  for (const piece of plan) {
    await rows.outbox.add({ boardId, ...piece, queuedAt: nowMs, hold: null, batchId: null, resend });
  }

  await rows.put('entered', { boardId, epoch, sv: canonicalStateVector(doc) });
  for (const row of await rows.all('epochTransitions')) {
    if (row.phase !== 'frozen' || row.epoch > epoch || !row.cut) continue;
    const { reason: _reason, ...cut } = row.cut;
    await rows.put('epochTransitions', { ...row, phase: 'entered', cut: { ...cut, status: 'clean' } });
  }
  save({ epochEntry: null, noteDue: { epoch, since: at }, ...(await freshIdentity(turn)) });
  return plan.length;
}

/** When this device went into an epoch last with nothing left to be repaired, and what the document held then. */
export async function lastEntry({
  rows,
}: BoardTurn): Promise<{ readonly epoch: number; readonly vector: StateVector }> {
  const last = (await rows.all('entered')).at(-1);
  const vector = last && decodeCanonicalStateVector(last.sv);
  return vector?.ok ? { epoch: last?.epoch ?? 0, vector: vector.entries } : { epoch: 0, vector: new Map() };
}

/** Gives this device a new client id for the new epoch. A reason that kept it from writing under the last one is over. */
async function freshIdentity(turn: BoardTurn) {
  const { rows, counters } = turn;
  const { boardId, k, writerHold } = counters;
  const board = await rows.get('boards');
  const device = board?.joinedDevice ?? board?.device;
  if (!device || writerHold === 'counter-exhausted') return {};
  const isVoided = (await rows.get('voided', deriveClientId(boardId, device, k))) !== undefined;
  if (!writerHold && !isVoided) return {};
  if (!isCounter(k + 1)) return { writerHold: 'counter-exhausted' as const };
  return { k: await nextCounter(turn, device), writerHold: null };
}
