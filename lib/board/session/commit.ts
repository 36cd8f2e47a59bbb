import type * as Y from 'yjs';
import type { Clock } from '../../flow/clock.ts';
import { assertShareableEdit } from '../document/edit-size.ts';
import { stripUpdateAfterOverwriteCheck } from '../document/overwrite-check.ts';
import { checkUpdateShape } from '../document/update-shape.ts';
import { deriveClientId, devicePrefix } from '../encoding/client-ids.ts';
import type { AlsoWritten, BoardChange } from '../ports.ts';
import { nextWriterIdentity } from '../receive/identities.ts';
import type { BoardRow } from '../store/board-rows.ts';
import type { StoreName } from '../store/schema.ts';
import type { OutboxEntry } from '../store/sent-rows.ts';
import { assertCanWrite, assertNotEnded } from './fence.ts';
import { assertFirstEdit } from './first-edit.ts';
import type { StoredBoard } from './stored-board.ts';

export type Committer = {
  readonly stored: StoredBoard;
  readonly device: string;
  readonly clock: Clock;
  /** Stores a change as soon as the disk has space. */
  onceThereIsSpace(write: () => Promise<void>): Promise<void>;
};

/** An edit as it is stored and sent, with the own clocks that it takes. */
export type OwnEdit = {
  readonly bytes: Uint8Array;
  readonly clientId: number;
  readonly start: number;
  readonly end: number;
};

const COMMIT_STORES = [
  'boards',
  'clients',
  'docUpdates',
  'hi',
  'outbox',
  'seen',
] as const satisfies readonly StoreName[];
const FIRST_EDIT_STORES = ['device', 'docState'] as const satisfies readonly StoreName[];

/** Throws when this device may not write. Must come before each `commitLocal`. */
export async function prepareCommit({ stored, device }: Committer): Promise<void> {
  assertNotEnded(stored.facts.ended);
  assertCanWrite(stored.counters);
  const { counters, board } = stored;
  // see `setOwnClient`
  if (board.doc.clientID === deriveClientId(counters.boardId, device, counters.k)) return;
  await stored.write(['clients', 'voided'], async (turn) =>
    turn.save(await nextWriterIdentity(turn.rows, turn.counters, device)),
  );
  assertCanWrite(stored.counters);
}

/**
 * Changes the document, and stores the one edit that comes of it before any listener is told. On a full disk, listeners see the change while
 * it waits for space. When storing fails, the document is as it is stored. Gives nothing when the change left all as it was.
 */
export async function commitLocal(
  committer: Committer,
  change: BoardChange,
  also?: AlsoWritten,
): Promise<{ readonly id?: string }> {
  const { stored } = committer;
  const { board } = stored;
  const edits: { readonly update: Uint8Array; readonly transaction: Y.Transaction }[] = [];
  const hear = (update: Uint8Array, _origin: unknown, _doc: Y.Doc, transaction: Y.Transaction) =>
    void edits.push({ update, transaction });
  board.doc.on('update', hear);
  try {
    const id = change(board);
    const [made, second] = edits;
    if (!made) {
      if (also) await stored.write(also.stores, ({ rows }) => also.write(rows));
      return {};
    }
    if (second) throw new Error('command did not produce exactly one local Yjs update');
    const edit = readOwnEdit(made.update, made.transaction);
    await committer.onceThereIsSpace(() => store(committer, edit, also));
    stored.wrote(edit.bytes);
    return id === undefined ? {} : { id };
  } catch (error) {
    // when that fails too, the board closes: its writer hears why nothing was kept
    if (edits.length > 0) await stored.reload().catch(() => {});
    throw error;
  } finally {
    board.doc.off('update', hear);
  }
}

export function readOwnEdit(update: Uint8Array, transaction: Y.Transaction): OwnEdit {
  const edit = stripUpdateAfterOverwriteCheck(transaction, update);
  if (!edit.ok) throw new Error(edit.reason);
  const { stripped: bytes } = edit;
  assertShareableEdit(bytes);
  // others pass it through the same check, and refuse what it refuses
  const shape = checkUpdateShape(bytes);
  if (!shape.ok) throw new Error(`local update shape: ${shape.reason}`);
  const clientId = transaction.doc.clientID;
  const start = transaction.beforeState.get(clientId) ?? 0;
  const range = shape.ranges.get(clientId);
  if (shape.ranges.size !== 1 || range?.start !== start) {
    throw new Error('local update contains clocks outside the owned transaction range');
  }
  return { bytes, clientId, start, end: range.end };
}

async function store({ stored, device, clock }: Committer, edit: OwnEdit, also?: AlsoWritten): Promise<void> {
  const isFirst = stored.counters.nextDocSeq === 1;
  const stores = [...COMMIT_STORES, ...(isFirst ? FIRST_EDIT_STORES : []), ...(also?.stores ?? [])];
  await stored.write(stores, async ({ rows, counters, save }) => {
    const { boardId, nextDocSeq: seq, k, currentEpoch: epoch } = counters;
    const { bytes, clientId, start, end } = edit;
    const board = await rows.get('boards');
    if (isFirst && board) await assertFirstEdit(rows, board, counters, device);
    if (isFirst && !board) await rows.put('boards', { boardId, localOnly: true, created: clock.nowMs() });

    const written = await rows.get('hi', k);
    const seen = await rows.get('seen', epoch, clientId);
    const client = await rows.get('clients', clientId);
    const prefix = devicePrefix(device);
    if (client && client.devicePrefix !== prefix) throw new Error('client id belongs to another device');
    const madeEpochs = new Set(client?.madeEpochs).add(epoch);
    const own = { boardId, seq, epoch, bytes, origin: 'local', devicePubkey: device, k, clientId, start, end } as const;
    const waiting = {
      boardId,
      docSeq: seq,
      bytes,
      k,
      hi: end,
      queuedAt: clock.nowMs(),
      hold: holdOf(board),
      batchId: null,
    };
    await Promise.all([
      rows.put('docUpdates', own),
      rows.outbox.add(waiting),
      rows.put('hi', { boardId, k, hi: Math.max(end, written?.hi ?? 0) }),
      rows.put('seen', { boardId, epoch, clientId, hi: Math.max(end, seen?.hi ?? 0) }),
      rows.put('clients', {
        boardId,
        clientId,
        devicePrefix: prefix,
        madeEpochs: [...madeEpochs],
        postedEpochs: client?.postedEpochs ?? [],
      }),
    ]);
    await also?.write(rows);
    save({ nextDocSeq: seq + 1 });
  });
}

function holdOf(board: BoardRow | undefined): OutboxEntry['hold'] {
  if (board?.creationPhase) return 'epoch-record';
  return board?.joinPhase === 'ready' ? null : 'local-only';
}
