import * as Y from 'yjs';
import type { ReceiveNeeds } from '../receive/context.ts';
import { drainReceiverInbox } from '../receive/drain.ts';
import { nextWriterIdentity } from '../receive/identities.ts';
import { isOwnEdit } from '../send/batches.ts';
import { BoardHeldError, WriterHoldError } from '../session/errors.ts';
import type { ClientRow, SeenRow, VoidedRow } from '../store/document-rows.ts';
import type { BoardRows } from '../store/rows.ts';

/** A document that the caller has checked, with the rows that are to stand beside it. */
export type ValidatedSnapshot = {
  readonly bytes: Uint8Array;
  /** How the board stood when it was checked. */
  readonly expectedRevision: number;
  readonly expectedOutboxIds: readonly number[];
  /** Own edits, as numbered in `docUpdates`. All of them stay. */
  readonly retainLocalSeqs: readonly number[];
  readonly clients: readonly Omit<ClientRow, 'boardId'>[];
  readonly seen: readonly Omit<SeenRow, 'boardId'>[];
  readonly voided: readonly Omit<VoidedRow, 'boardId'>[];
};

export class StaleSnapshotError extends Error {
  override readonly name = 'StaleSnapshotError';

  constructor() {
    super('The board has changed since the snapshot was checked');
  }
}

const STORES = ['clients', 'cursors', 'docState', 'docUpdates', 'outbox', 'seen', 'voided'] as const;

/** Puts it in the place of the board's document. Nothing of this device may be on its way. */
export async function installValidatedSnapshot(needs: ReceiveNeeds, snapshot: ValidatedSnapshot): Promise<void> {
  const { bytes, expectedRevision, clients, seen, voided } = snapshot;
  const { session } = needs;
  const { boardId, device } = session;
  const doc = new Y.Doc();
  Y.applyUpdate(doc, bytes);
  const isPending = doc.store.pendingStructs || doc.store.pendingDs;
  doc.destroy();
  if (isPending) throw new Error('snapshot has pending Yjs structs');

  await session.turn(STORES, async (turn) => {
    const { rows, counters, save, reload } = turn;
    const { keeperRekeyHold: removal, revision, nextDocSeq } = counters;
    if (typeof removal?.intentId === 'string')
      throw new BoardHeldError({ reason: 'keeper-rekey', epoch: removal.epoch });
    if (revision !== expectedRevision) throw new StaleSnapshotError();
    const { k, writerHold } = await nextWriterIdentity(rows, counters, device);
    if (writerHold) throw new WriterHoldError(writerHold);
    await assertNothingLost(rows, snapshot);

    for (const { seq, origin } of await rows.all('docUpdates')) {
      if (origin === 'remote') await rows.delete('docUpdates', seq);
    }
    await rows.put('docState', { boardId, bytes, throughSeq: nextDocSeq - 1 });
    for (const store of ['seen', 'clients', 'voided', 'cursors'] as const) await rows.deleteAll(store);
    for (const row of seen) await rows.put('seen', { ...row, boardId });
    for (const row of clients) await rows.put('clients', { ...row, boardId });
    for (const row of voided) await rows.put('voided', { ...row, boardId });
    save({ k });
    reload();
  });
  await drainReceiverInbox(needs);
}

async function assertNothingLost(
  rows: BoardRows,
  { expectedOutboxIds, retainLocalSeqs, clients }: ValidatedSnapshot,
): Promise<void> {
  const outbox = (await rows.outbox.all()).map(({ id }) => id);
  const isSame = outbox.join() === expectedOutboxIds.toSorted((a, b) => a - b).join();
  if (!isSame) throw new Error('snapshot replacement outbox changed since validation');
  if (outbox.length > 0) throw new Error('snapshot replacement requires resolved outbox');

  const own = (await rows.all('docUpdates')).filter(isOwnEdit);
  const seqs = new Set(own.map(({ seq }) => seq));
  const retained = new Set(retainLocalSeqs);
  if (own.some(({ seq }) => !retained.has(seq)))
    throw new Error('snapshot must retain every local authored archive row');
  if (retainLocalSeqs.some((seq) => !seqs.has(seq))) {
    throw new Error('snapshot requested nonexistent local archive rows');
  }
  for (const clientId of new Set(own.map((edit) => edit.clientId))) {
    const [stored, given] = [await rows.get('clients', clientId), clients.find((each) => each.clientId === clientId)];
    const isKept =
      stored?.devicePrefix === given?.devicePrefix &&
      stored?.madeEpochs.every((epoch) => given?.madeEpochs.includes(epoch)) &&
      stored.postedEpochs.every((epoch) => given?.postedEpochs.includes(epoch));
    if (!isKept) throw new Error('snapshot must retain local client provenance');
  }
}
