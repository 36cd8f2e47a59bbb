import * as Y from 'yjs';
import { deriveClientId } from '../encoding/client-ids.ts';
import type { BoardTurn } from '../ports.ts';
import type { ReceiveNeeds } from '../receive/context.ts';
import { drainReceiverInbox } from '../receive/drain.ts';
import type { VoidedClocks } from '../receive/struct-graph.ts';
import { isOwnEdit, type OwnEditRow } from '../send/batches.ts';
import type { DocStateRow, DocUpdateRow } from '../store/document-rows.ts';
import type { ClockId } from '../store/received-rows.ts';
import type { StoreName } from '../store/schema.ts';
import { type CutBack, cutBack, whatCounts } from './cut-back.ts';
import { makeEditsAgain } from './make-again.ts';
import { nextCounter, RUN_STORES, storeRuns } from './own-runs.ts';
import { changePeerSync } from './peer-sync.ts';
import type { ReconcileResult } from './reconcile.ts';
import { resumePeerReoffer } from './reoffer.ts';
import { retryWaitingIntents } from './waiting.ts';

type Prepared = CutBack & { readonly from: StoredDocument };

type StoredDocument = {
  readonly state: DocStateRow | undefined;
  readonly rows: readonly DocUpdateRow[];
  /** A text that changes whenever anything but new edits has changed the document. */
  readonly generation: string;
};

const STORES = [
  ...new Set<StoreName>([...RUN_STORES, 'device', 'replay', 'seen', 'signed', 'voided']),
] as const satisfies readonly StoreName[];

const MOST_ATTEMPTS = 5;
/** An update that writes nothing. */
const NOTHING = Uint8Array.of(0, 0);

/**
 * Takes out of the board what does not count from these clocks on, and makes those edits of this device again that go with it. Edits stay as
 * single as they were, so that the board can be cut back once more.
 */
export async function cutBackBoard(needs: ReceiveNeeds, cut: VoidedClocks): Promise<ReconcileResult> {
  const { session, clock } = needs;
  for (let attempt = 0; attempt < MOST_ATTEMPTS; attempt++) {
    const from = await session.turn(STORES, readDocument);
    const updates = [...(from.state ? [from.state.bytes] : []), ...from.rows.map(({ bytes }) => bytes)];
    const prepared = { ...cutBack(updates, cut), from };
    try {
      const result = await session.turn(STORES, (turn) => install(turn, prepared, session.device, clock.nowMs()));
      if (!result) continue;
      await resumePeerReoffer(needs);
      await drainReceiverInbox(needs);
      await retryWaitingIntents(needs);
      return result;
    } finally {
      prepared.doc.destroy();
    }
  }
  throw new Error('The board changed while it was being cut back');
}

async function readDocument({ rows, counters }: BoardTurn): Promise<StoredDocument> {
  const state = await rows.get('docState');
  const { documentGeneration = 0, receiverGeneration } = counters;
  return {
    state,
    rows: await rows.after('docUpdates', state?.throughSeq ?? 0),
    generation: `${documentGeneration}/${receiverGeneration}/${state?.throughSeq}`,
  };
}

/** Gives null when the document has to be made once more. */
async function install(
  turn: BoardTurn,
  { doc, voided: known, left: leftBefore, from }: Prepared,
  device: string,
  nowMs: number,
): Promise<ReconcileResult | null> {
  const { rows } = turn;
  const at = Math.floor(nowMs / 1000);
  const stored = await readDocument(turn);
  if (stored.generation !== from.generation) return null;
  const late = stored.rows.slice(from.rows.length);
  const { voided, left: leftOfLate } = cutBack(
    late.map(({ bytes }) => bytes),
    known,
    doc,
  );
  const [leftOfState, leftOfRows] = from.state ? [leftBefore[0], leftBefore.slice(1)] : [null, leftBefore];
  const state = from.state && { ...from.state, bytes: leftOfState ?? NOTHING };

  const own = (await rows.all('docUpdates')).filter(isOwnEdit).filter(({ foldedInto }) => foldedInto === undefined);
  const isDead = ({ client, clock }: ClockId) => clock >= (voided.get(client) ?? Number.POSITIVE_INFINITY);
  const isBroken = ({ clientId, end }: OwnEditRow) => isDead({ client: clientId, clock: end - 1 });
  const hasLost = own.some(isBroken);
  const k = hasLost ? await nextCounter(turn, device) : turn.counters.k;
  doc.clientID = deriveClientId(turn.counters.boardId, device, k);
  // a member who stays built this upon something that does not count: it stays all the same
  const again = hasLost
    ? await makeEditsAgain(turn, doc, { edits: own, isDead, device, now: at })
    : { runs: [], waiting: 0, unrestored: 0 };

  const left = [...leftOfRows, ...leftOfLate];
  for (const [index, row] of stored.rows.entries()) await keepWhatCounts(turn, row, left[index] ?? null, k);
  for (const edit of own.filter(isBroken).filter(({ seq }) => seq <= (state?.throughSeq ?? 0))) {
    await keepWhatCounts(turn, edit, whatCounts(edit.bytes, voided), k);
  }
  for (const entry of await rows.outbox.all()) {
    const bytes = whatCounts(entry.bytes, voided);
    if (!bytes) await rows.outbox.delete(entry.id);
    else if (bytes !== entry.bytes) await rows.outbox.put({ ...entry, bytes, hi: endOf(bytes) });
  }
  await lowerClocks(turn, voided);

  if (hasLost) await storeRuns(turn, { device, k, doc, runs: again.runs, nowMs });
  if (state) await rows.put('docState', state);
  turn.reload();
  const reoffered = { isReoffering: true, reloadedSnapshot: crypto.randomUUID() };
  await changePeerSync(turn, at, reoffered);
  const replayed = again.runs.reduce((sum, { sources }) => sum + sources.length, 0);
  return { replayed, waiting: again.waiting, unrestored: again.unrestored };
}

/** An own edit stays as a row without content: others count on the numbers. */
async function keepWhatCounts({ rows }: BoardTurn, row: DocUpdateRow, left: Uint8Array | null, k: number) {
  if (left === row.bytes) return;
  if (row.origin === 'local') {
    const rest = left ? { bytes: left, end: endOf(left) } : { bytes: NOTHING, foldedInto: k };
    return rows.put('docUpdates', { ...row, ...rest });
  }
  if (left) await rows.put('docUpdates', { ...row, bytes: left });
  else await rows.delete('docUpdates', row.seq);
  for (const eventId of row.eventIds) {
    const event = await rows.get('signed', eventId);
    if (event?.origin !== 'remote') continue;
    const { reofferedFor: _for, ...others } = event;
    await rows.put('signed', { ...others, status: 'reoffer' });
  }
}

async function lowerClocks({ rows, counters }: BoardTurn, voided: VoidedClocks): Promise<void> {
  const { boardId } = counters;
  for (const [clientId, from] of voided) await rows.put('voided', { boardId, clientId, from });
  for (const row of await rows.all('seen')) {
    const hi = voided.get(row.clientId) ?? row.hi;
    if (hi === 0) await rows.delete('seen', row.epoch, row.clientId);
    else if (hi < row.hi) await rows.put('seen', { ...row, hi });
  }
}

/** The clock behind an edit of this device, which has one client id. */
const endOf = (update: Uint8Array): number =>
  Math.max(...Y.decodeUpdate(update).structs.map(({ id, length }) => id.clock + length));
