import * as Y from 'yjs';
import { deriveClientId } from '../encoding/client-ids.ts';
import { MAX_CLOCK } from '../encoding/kinds.ts';
import type { StateVector } from '../encoding/state-vector.ts';
import type { BoardTurn } from '../ports.ts';
import { drainReceiverInbox } from '../receive/drain.ts';
import { deleteInbox } from '../receive/inbox.ts';
import { JUDGED_STORES, resetReceiverJudgements } from '../receive/judged.ts';
import { voidedClocks } from '../receive/policy.ts';
import type { VoidedClocks } from '../receive/struct-graph.ts';
import { isOwnEdit, type OwnEditRow } from '../send/batches.ts';
import { WriterFenceError, WriterHoldError } from '../session/errors.ts';
import type { ReadSnapshot } from '../snapshot/read-snapshot.ts';
import type { ClockId, InboxRow } from '../store/received-rows.ts';
import type { StoreName } from '../store/schema.ts';
import { createDeadCheck } from './dead-edits.ts';
import { applyKnownEdits, type KnownEdit, readKnownEdits } from './known-edits.ts';
import { makeEditsAgain } from './make-again.ts';
import { OWN_CLOCK, type RepairNeeds, type RepairStep, repairTurn } from './needs.ts';
import { isHeld } from './own-intents.ts';
import { nextCounter, RUN_STORES, storeRuns } from './own-runs.ts';
import { changePeerSync } from './peer-sync.ts';
import { recheckReloadSnapshot } from './recheck-snapshot.ts';
import { resumePeerReoffer } from './reoffer.ts';
import { readSnapshotPolicy, vectorOf } from './snapshot-policy.ts';
import { ownClients, retryWaitingIntents } from './waiting.ts';

/** What became of the edits that only this device had. */
export type ReconcileResult = {
  readonly replayed: number;
  /** Made again as soon as what they build on has come. */
  readonly waiting: number;
  readonly unrestored: number;
};

export type ReconcileOptions = {
  readonly ownClock?: boolean;
  /** For a device that lacks something with which the epoch begins: the snapshot has to have that. */
  readonly repairing?: StateVector | undefined;
};

/** This device has not had all that is on the board, so it can't find its place there by itself. */
export class SnapshotMissingError extends Error {
  override readonly name = 'SnapshotMissingError';

  constructor() {
    super('Waiting for somebody else’s copy of the board');
  }
}

type Prepared = {
  readonly doc: Y.Doc;
  readonly snapshotId: string;
  readonly taken: ReadonlySet<string>;
  readonly edits: readonly KnownEdit[];
  /** What the records void, and all that is voided now. */
  readonly floor: VoidedClocks;
  readonly voided: VoidedClocks;
  /** What the document was made of. When something of it has changed, it is made once more. */
  readonly basis: string;
};

const STORES = [
  ...new Set<StoreName>([...RUN_STORES, ...JUDGED_STORES, 'batches', 'replay']),
] as const satisfies readonly StoreName[];

const MOST_ATTEMPTS = 5;

/**
 * Builds the document anew from a snapshot and all edits that this device has had, and makes its own unsent ones again. The long part runs
 * beside what the person does, and the document changes in one step. `ownClock` is for a device that has lost edits of its own. It may do
 * without a snapshot when it has had all that is on the board.
 */
export async function reconcilePeerSnapshot(
  needs: RepairNeeds,
  snapshot: ReadSnapshot | null,
  { ownClock = false, repairing }: ReconcileOptions = {},
): Promise<ReconcileResult> {
  const allow = ownClock || repairing ? OWN_CLOCK : {};
  for (let attempt = 0; attempt < MOST_ATTEMPTS; attempt++) {
    const prepared = await prepare(needs, snapshot, { ownClock, repairing });
    try {
      const result = await repairTurn(needs, STORES, (step) => install(step, prepared, needs.clock.nowMs()), allow);
      if (!result) continue;
      await resumePeerReoffer(needs);
      await drainReceiverInbox(needs);
      await retryWaitingIntents(needs);
      return result;
    } finally {
      prepared.doc.destroy();
    }
  }
  throw new Error('The board changed while it was being rebuilt');
}

async function prepare(
  needs: RepairNeeds,
  snapshot: ReadSnapshot | null,
  { ownClock, repairing }: ReconcileOptions,
): Promise<Prepared> {
  const { clock, person } = needs;
  const read = async ({ turn, activity, now }: RepairStep) => {
    const { rows, counters } = turn;
    const policy = await readSnapshotPolicy(turn, activity);
    const lost = await readLost(turn, activity.device);
    if (ownClock && lost.length === 0 && counters.writerHold !== 'last-id-catchup') throw new WriterFenceError();
    const [epochs, records, signed] = await Promise.all([rows.all('epochs'), rows.all('records'), rows.all('signed')]);
    const kept = { boardId: activity.boardId, epochs, records, signed, lost, now };
    const isOwn = ownClients(counters, activity.device);
    const others = [...Y.decodeStateVector(Y.encodeStateVector(turn.doc))].filter(([client]) => !isOwn(client));
    return { policy, kept, others, basis: await readBasis(turn, activity.recordId, lost) };
  };
  const { policy, kept, others, basis } = await repairTurn(needs, STORES, read, ownClock || repairing ? OWN_CLOCK : {});
  const { anchor, keeper, cuts } = policy;
  const from = { anchor, at: kept.now, keeper, person: person.pubkey, cuts: cuts.map(vectorOf) };
  const about = { ...from, ...(repairing && { repairing }) };
  const { doc, snapshotId } = snapshot
    ? await recheckReloadSnapshot({ snapshot, ...about })
    : { doc: new Y.Doc(), snapshotId: crypto.randomUUID() };
  try {
    const floor = voidedClocks({ priorClosings: cuts }, []);
    const edits = await readKnownEdits(kept, clock);
    const { taken, voided } = await applyKnownEdits(doc, edits, floor, clock);
    // a device that goes on without them would write others in their place
    if (!kept.lost.every(({ eventId }) => taken.has(eventId))) throw new WriterHoldError('last-id-catchup');
    const isWhole = others.every(([client, clock]) => Y.getState(doc.store, client) >= clock);
    if (!snapshot && !isWhole) throw new SnapshotMissingError();
    return { doc, snapshotId, taken, edits, floor, voided, basis };
  } catch (error) {
    doc.destroy();
    throw error;
  }
}

/** Gives null when the document has to be made once more. */
async function install(
  { turn, activity, now }: RepairStep,
  prepared: Prepared,
  nowMs: number,
): Promise<ReconcileResult | null> {
  const { rows } = turn;
  const { boardId, device, epoch, recordId } = activity;
  const { doc, snapshotId, voided } = prepared;
  const lost = await readLost(turn, device);
  if ((await readBasis(turn, recordId, lost)) !== prepared.basis) return null;

  const k = await nextCounter(turn, device);
  const clientId = deriveClientId(boardId, device, k);
  const own = (await rows.all('docUpdates')).filter(isOwnEdit).filter(({ foldedInto }) => foldedInto === undefined);
  const isReused = findReused(own, prepared.edits);
  const isThere = (edit: OwnEditRow) =>
    isHeld(doc, { client: edit.clientId, clock: edit.end - 1 }) &&
    !isReused({ client: edit.clientId, clock: edit.start });
  if (voided.has(clientId)) throw new WriterHoldError('voided-last-id');
  const isBehind = own.some((edit) => edit.k === k && edit.publications?.length && !isThere(edit));
  if (isBehind) throw new WriterHoldError('last-id-catchup');
  doc.clientID = clientId;

  const [clients, seen] = await Promise.all([rows.all('clients'), rows.all('seen')]);
  const { cuts } = await readSnapshotPolicy(turn, activity);
  const isDead = createDeadCheck({ voided, cuts, seen, clients });
  const { runs, waiting, unrestored } = await makeEditsAgain(turn, doc, { edits: own, isDead, isReused, device, now });
  if (Y.getState(doc.store, clientId) > MAX_CLOCK) throw new WriterHoldError('last-id-catchup');

  await forgetUnsent(turn, own, isThere, { k, epoch, now });
  for (const { seq, origin } of await rows.all('docUpdates'))
    if (origin === 'remote') await rows.delete('docUpdates', seq);
  for (const row of seen) {
    const hi = Math.min(row.hi, Y.getState(doc.store, row.clientId));
    if (hi === 0) await rows.delete('seen', row.epoch, row.clientId);
    else if (hi < row.hi) await rows.put('seen', { ...row, hi });
  }
  await resetReceiverJudgements(turn);
  await offerAnew(turn, prepared, lost);
  await storeRuns(turn, { device, k, doc, runs, nowMs });
  await changePeerSync(turn, now, {
    reloadAt: now,
    caughtUpAt: now,
    reloadedSnapshot: snapshotId,
    isReoffering: true,
    standings: [],
  });
  turn.save({ retiredBelowK: k });
  const replayed = runs.reduce((sum, { sources }) => sum + sources.length, 0);
  return { replayed, waiting, unrestored };
}

/** Edits of this device that came back from relays, and that it does not know. */
const readLost = async ({ rows }: BoardTurn, device: string): Promise<readonly InboxRow[]> =>
  (await rows.all('inbox')).filter((row) => row.device === device && !row.retiredOwn && row.reason === 'own-catch-up');

/** Others' edits may come in between: they are looked at again in any case. */
async function readBasis({ rows, counters }: BoardTurn, recordId: string, lost: readonly InboxRow[]): Promise<string> {
  const own = (await rows.all('docUpdates')).filter(isOwnEdit);
  const sent = own.flatMap(({ publications = [] }) => publications.flatMap(({ eventIds }) => eventIds));
  const { receiverGeneration, k } = counters;
  return JSON.stringify([recordId, receiverGeneration, k, sent, lost.map(({ eventId }) => eventId)]);
}

/** Finds edits that this device has forgotten and in whose place it has written others, which no relay has yet. */
function findReused(own: readonly OwnEditRow[], edits: readonly KnownEdit[]): (id: ClockId) => boolean {
  const lost = edits.filter(({ isLost }) => isLost);
  const reused = own.filter(
    ({ clientId, start, end, publications = [] }) =>
      publications.length === 0 &&
      lost.some(({ ranges }) => {
        const range = ranges.get(clientId);
        return range !== undefined && range.start < end && start < range.end;
      }),
  );
  return ({ client, clock }) =>
    reused.some(({ clientId, start, end }) => clientId === client && start <= clock && clock < end);
}

/**
 * What was sent and is in the new document stays on its way to the other relays. All else was made again, and goes: else it would arrive
 * twice.
 */
async function forgetUnsent(
  { rows }: BoardTurn,
  own: readonly OwnEditRow[],
  isThere: (edit: OwnEditRow) => boolean,
  { k, epoch, now }: { readonly k: number; readonly epoch: number; readonly now: number },
): Promise<void> {
  const bySeq = new Map(own.map((edit) => [edit.seq, edit]));
  const isOnItsWay = (docSeq: number) => {
    const edit = bySeq.get(docSeq);
    return edit !== undefined && Boolean(edit.publications?.length) && isThere(edit);
  };
  for (const edit of own) if (!isThere(edit)) await rows.put('docUpdates', { ...edit, foldedInto: k });
  const entries = await rows.outbox.all();
  for (const batch of (await rows.all('batches')).filter(({ closed }) => !closed)) {
    const sent = entries.filter(({ batchId }) => batchId === batch.batchId);
    if (sent.every(({ docSeq }) => isOnItsWay(docSeq))) continue;
    await rows.put('batches', { ...batch, closed: { at: now, intoEpoch: epoch, reload: true } });
    for (const { id } of sent) await rows.outbox.delete(id);
  }
  for (const { id, batchId } of entries) if (batchId === null) await rows.outbox.delete(id);
}

/** Whatever has not come into the new document whole is judged once more. */
async function offerAnew(
  turn: BoardTurn,
  { taken, floor, voided }: Prepared,
  lost: readonly InboxRow[],
): Promise<void> {
  const { rows, counters } = turn;
  const { boardId, currentEpoch } = counters;
  for (const row of await rows.all('signed')) {
    const isInDocument = row.origin === 'remote' && (row.status === 'applied' || row.status === 'covered');
    if (!isInDocument || row.epoch < currentEpoch - 1 || taken.has(row.eventId)) continue;
    const { reofferedFor: _for, ...others } = row;
    await rows.put('signed', { ...others, status: 'reoffer' });
  }
  for (const [clientId, from] of lowered(floor, voided)) await rows.put('voided', { boardId, clientId, from });
  for (const row of lost) {
    const { eventId, epoch, event, participant, device, relays = [], receivedAt } = row;
    const of = { boardId, eventId, epoch, event, participant, device, relays, createdAt: event.created_at };
    await rows.put('signed', {
      ...of,
      origin: 'remote',
      status: 'covered',
      receivedAt: Math.floor(receivedAt / 1000),
      ownRecovery: true,
    });
    await deleteInbox(turn, row);
  }
}

const lowered = (floor: StateVector, voided: StateVector) =>
  [...voided].filter(([client, from]) => from < (floor.get(client) ?? Number.POSITIVE_INFINITY));
