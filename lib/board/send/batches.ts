import * as Y from 'yjs';
import { EditTooLargeError } from '../document/edit-size.ts';
import { checkUpdateShape } from '../document/update-shape.ts';
import { ID_BUDGET, IdBudgetSpentError } from '../encoding/client-ids.ts';
import { isAhead } from '../encoding/clock-skew.ts';
import { MAX_PART_BYTES, MAX_UPDATE_BYTES } from '../encoding/kinds.ts';
import { OwnClockRepairError } from '../receive/feed-types.ts';
import { isRetired } from '../receive/identities.ts';
import { hasLostEdits } from '../receive/inbox.ts';
import type { BoardCounters } from '../store/board-rows.ts';
import type { DocUpdateRow } from '../store/document-rows.ts';
import type { BatchRow, OutboxEntry } from '../store/sent-rows.ts';
import { MAX_COUNTERS } from '../wire/payloads.ts';
import type { SenderTurn, SigningKeys } from './sender-turn.ts';
import type { OwnUpdate } from './sign-update.ts';
import { signAnew } from './variants.ts';

/** The number of edits that are merged at a time: merging 20,000 at once would take most of a minute. */
const MERGED_AT_ONCE = 50;

type Edit = { readonly bytes: Uint8Array; readonly k: number };

export type Staged = {
  /** The batches that are on their way, the oldest first. */
  readonly batchIds: readonly string[];
  /** Whether edits wait that came too late for the last batch. */
  readonly hasMore: boolean;
};

/**
 * Signs the edits that wait, as one batch. While no relay has been offered all of the last batch, the next edits wait, and then travel
 * together: otherwise a member who writes quickly would fall further and further behind.
 */
export async function stageSenderBatch(turn: SenderTurn, keys: SigningKeys): Promise<Staged> {
  const { rows, activity, counters } = turn;
  const batches = await openBatches(turn);
  const batchIds = batches.map(({ batchId }) => batchId);
  const waiting = (await rows.outbox.all())
    .filter(({ batchId }) => batchId === null)
    .toSorted((a, b) => a.docSeq - b.docSeq);
  if (waiting.length === 0 || batches.some(isUntried)) return { batchIds, hasMore: waiting.length > 0 };

  if (await hasLostEdits(turn)) throw new OwnClockRepairError();
  await assertMayLeave(turn, waiting);
  const fresh = waiting.filter(({ resend }) => !resend);
  const isAgain = fresh.length === 0;
  // new edits wait for one small piece at most
  const { edits: entries, bytes, k } = isAgain ? mergeEdits(waiting, MAX_PART_BYTES) : mergeEdits(fresh);
  if (!isAgain && isRetired([Math.min(...k)], counters)) {
    throw new Error('An outbox entry is under a client id a reload retired');
  }
  const { epoch, installationId, person, device, recordId, generation, relays } = activity;
  const [relay] = relays;
  if (relay === undefined) throw new Error('The board has no relay');
  const counted = countIds(counters, epoch, k);
  const parts = await signAnew(turn, { bytes, k }, keys);
  const batchId = crypto.randomUUID();
  await rows.put('batches', {
    boardId: activity.boardId,
    batchId,
    epoch,
    entryIds: entries.map(({ id }) => id),
    mergedBytes: bytes,
    k,
    variants: { [relay]: [parts] },
    senderBinding: { installationId, person, device, recordId, generation, signedAt: parts[0]?.createdAt ?? turn.now },
  });
  await Promise.all(entries.map((entry) => rows.outbox.put({ ...entry, hold: null, batchId })));
  turn.save(counted);
  return { batchIds: [...batchIds, batchId], hasMore: entries.length < waiting.length };
}

async function openBatches({ rows, activity }: SenderTurn): Promise<readonly BatchRow[]> {
  const batches = (await rows.all('batches')).filter(({ closed }) => !closed);
  const { epoch, installationId, person, device } = activity;
  const isOwn = ({ senderBinding: binding, ...batch }: BatchRow) =>
    batch.epoch === epoch &&
    binding?.installationId === installationId &&
    binding.person === person &&
    binding.device === device;
  if (!batches.every(isOwn)) throw new Error('Sender batch belongs to another installed policy');
  return batches.toSorted((a, b) => Math.min(...a.entryIds) - Math.min(...b.entryIds));
}

/** Whether no relay has been offered the whole batch, or has refused it. */
const isUntried = ({ attemptedVariantByRelay, refusedBy }: BatchRow) => !attemptedVariantByRelay && !refusedBy;

async function assertMayLeave({ rows }: SenderTurn, waiting: readonly OutboxEntry[]): Promise<void> {
  if (waiting.some(({ hold }) => hold !== null && hold !== 'epoch-record')) {
    throw new Error('Sender outbox has an unrelated hold');
  }
  const board = await rows.get('boards');
  const isSeeded = board?.creationPhase === 'ready' && !board.restored;
  // the first content of a new board goes out by its own way
  if (isSeeded && waiting.some(({ docSeq }) => docSeq <= 1)) throw new Error('Sender outbox selection or hold changed');
}

/** Takes as many edits as can travel as one, in the order in which they were made. */
export function mergeEdits<Each extends Edit>(
  waiting: readonly Each[],
  mostBytes = MAX_UPDATE_BYTES,
): OwnUpdate & { readonly edits: readonly Each[] } {
  const counters = new Set<number>();
  let size = 0;
  const end = waiting.findIndex(({ bytes, k }, index) => {
    counters.add(k);
    size += bytes.length;
    return index > 0 && (counters.size > MAX_COUNTERS || size > mostBytes);
  });
  const edits = end === -1 ? waiting : waiting.slice(0, end);
  const bytes = mergeUpdates(edits.map((each) => each.bytes));
  // between two edits that are sent again, edits of other members may have arrived
  if (edits.length > 1 && !checkUpdateShape(bytes).ok) return mergeEdits(edits.slice(0, 1));
  if (bytes.length > MAX_UPDATE_BYTES) throw new EditTooLargeError(bytes.length);
  return { edits, bytes, k: [...new Set(edits.map(({ k }) => k))].sort((a, b) => a - b) };
}

export function mergeUpdates(updates: readonly Uint8Array[]): Uint8Array {
  if (updates.length <= MERGED_AT_ONCE) return Y.mergeUpdates([...updates]);
  const groups = Array.from({ length: Math.ceil(updates.length / MERGED_AT_ONCE) }, (_, index) =>
    Y.mergeUpdates(updates.slice(index * MERGED_AT_ONCE, (index + 1) * MERGED_AT_ONCE)),
  );
  return mergeUpdates(groups);
}

/** Counts the client ids of a batch. Other devices take edits under `ID_BUDGET` ids of one device in an epoch, and no more. */
export function countIds(
  { countedIdsByEpoch, lastIdByEpoch }: BoardCounters,
  epoch: number,
  k: readonly number[],
): Pick<BoardCounters, 'countedIdsByEpoch' | 'lastIdByEpoch'> {
  const counted = countedIdsByEpoch[epoch] ?? [];
  const last = lastIdByEpoch[epoch] ?? null;
  const isFull = counted.length === ID_BUDGET;
  const isSound = counted.length <= ID_BUDGET && (isFull ? last !== null && counted.includes(last) : last === null);
  if (!isSound) throw new Error('Stored sender client-id budget is inconsistent');
  const added = k.filter((each) => !counted.includes(each));
  const all = [...counted, ...added];
  if (all.length > ID_BUDGET) throw new IdBudgetSpentError(added[0] as number);
  const next = isFull ? last : all.length === ID_BUDGET ? (added.at(-1) ?? null) : null;
  return {
    countedIdsByEpoch: { ...countedIdsByEpoch, [epoch]: all },
    lastIdByEpoch: { ...lastIdByEpoch, [epoch]: next },
  };
}

/**
 * Sends edits again after the clock was ahead and has been corrected. What went out meanwhile waits on the other devices until its date has
 * come. Earlier edits go out again as well, as they may not have arrived. Only then does this read all edits of this device.
 */
export async function resendMisdated({ rows, counters, save, now, nowMs }: SenderTurn): Promise<void> {
  if (!isAhead(counters.lastEditAt ?? 0, now)) return;
  const waiting = new Set((await rows.outbox.all()).map(({ docSeq }) => docSeq));
  for (const row of (await rows.all('docUpdates')).filter(isOwnEdit)) {
    const { boardId, seq: docSeq, bytes, k, end: hi, publications = [] } = row;
    const isMisdated = publications.some(({ createdAt }) => isAhead(createdAt, now));
    if (!isMisdated || waiting.has(docSeq) || !isSendable(row, counters)) continue;
    await rows.outbox.add({ boardId, docSeq, bytes, k, hi, queuedAt: nowMs, hold: null, batchId: null });
  }
  save({ lastEditAt: now });
}

export type OwnEditRow = Extract<DocUpdateRow, { readonly origin: 'local' }>;

export const isOwnEdit = (row: DocUpdateRow): row is OwnEditRow => row.origin === 'local';

/** Whether an edit can be sent as it is. Edits of earlier epochs have found their way into the present one, or were written anew. */
export const isSendable = ({ epoch, k, foldedInto }: OwnEditRow, counters: BoardCounters): boolean =>
  epoch === counters.currentEpoch && foldedInto === undefined && !isRetired([k], counters);
