import type { BoardTurn } from '../ports.ts';
import type { InboxRow, JudgedRow, WholeRow } from '../store/received-rows.ts';
import type { BoardRows } from '../store/rows.ts';
import type { StoreName } from '../store/schema.ts';
import { putInbox } from './inbox.ts';
import { forgetTaken } from './whole-marks.ts';

/** Edits that were judged are kept for a while: whether they count may change with the records of the board. */
const MOST_ROWS = 2048;
const MOST_BYTES = 2 ** 24;

/** The number of the largest events that always fit. */
const ALWAYS_FIT = 256;

export const JUDGED_STORES = [
  'cursors',
  'inbox',
  'judged',
  'receiverWholes',
  'signed',
  'voided',
] as const satisfies readonly StoreName[];

/** The oldest go first. Unless a part of them is in the document, they may come again. */
export async function trimJudgedUpdates(rows: BoardRows): Promise<void> {
  if ((await rows.count('judged')) <= ALWAYS_FIT) return;
  const oldestFirst = (await rows.all('judged')).toSorted(
    (a, b) => a.epoch - b.epoch || a.event.created_at - b.event.created_at || (a.eventId < b.eventId ? -1 : 1),
  );
  let count = oldestFirst.length;
  let bytes = oldestFirst.reduce((sum, { byteLength }) => sum + byteLength, 0);
  for (const row of oldestFirst) {
    if (count <= MOST_ROWS && bytes <= MOST_BYTES) return;
    await rows.delete('judged', row.eventId);
    if (row.reason !== 'dead') await forgetJudgement(rows, row.eventId);
    count -= 1;
    bytes -= row.byteLength;
  }
}

/** Puts judged edits back among those that wait. */
export async function reofferJudgedUpdates(turn: BoardTurn, judged: readonly JudgedRow[]): Promise<void> {
  const { rows } = turn;
  const parts: InboxRow[] = [];
  for (const { reason: _reason, rejection: _rejection, missing: _missing, ...row } of judged) {
    const waiting: InboxRow = { ...row, reason: 'ready', rateCounted: true };
    await putInbox(turn, waiting, await rows.get('inbox', row.eventId));
    await rows.delete('judged', row.eventId);
    await mayComeAgain(rows, row.eventId);
    if (waiting.whole) parts.push(waiting);
  }
  await restoreWholes(rows, parts);
}

/**
 * The records of the board have changed: whatever was judged by the former ones is judged anew. What belongs to the epoch, if one is
 * named, is forgotten instead. Needs `JUDGED_STORES`.
 */
export async function resetReceiverJudgements(turn: BoardTurn, epoch?: number): Promise<void> {
  const { rows } = turn;
  await rows.deleteAll('voided');
  await forgetTaken(rows);
  const judged = await rows.all('judged');
  for (const { eventId } of judged.filter((row) => row.epoch === epoch)) {
    await rows.delete('judged', eventId);
    await forgetJudgement(rows, eventId);
  }
  await reofferJudgedUpdates(
    turn,
    judged.filter((row) => row.epoch !== epoch),
  );
  await rows.deleteAll('cursors');
}

/** Forgets a judgement, as if the event had never come. An event that is in the document counts as not looked at yet. */
async function forgetJudgement(rows: BoardRows, eventId: string): Promise<void> {
  const signed = await rows.get('signed', eventId);
  const isInDocument = signed?.origin === 'local' || signed?.status === 'applied' || signed?.status === 'covered';
  if (isInDocument) await mayComeAgain(rows, eventId);
  else await rows.delete('signed', eventId);
}

async function mayComeAgain(rows: BoardRows, eventId: string): Promise<void> {
  const signed = await rows.get('signed', eventId);
  if (!signed) return;
  const { judgement: _judgement, judgedBelowK: _below, ...unjudged } = signed;
  if (unjudged.origin === 'local') return rows.put('signed', unjudged);
  const { reofferedFor: _for, ...remote } = unjudged;
  await rows.put('signed', { ...remote, status: 'reoffer' });
}

async function restoreWholes(rows: BoardRows, parts: readonly InboxRow[]): Promise<void> {
  for (const { boardId, epoch, device, eventId, receivedAt, whole } of parts) {
    if (!whole) continue;
    const { stream, sh, of, k } = whole;
    const known = await rows.get('receiverWholes', epoch, stream, device, sh, of);
    const partIds = [...new Set([...(known?.partIds ?? []), eventId])];
    const status: WholeRow['status'] = partIds.length === of ? 'waiting' : 'incomplete';
    const firstReceivedAt = Math.min(receivedAt, known?.firstReceivedAt ?? receivedAt);
    await rows.put('receiverWholes', { boardId, epoch, stream, device, sh, of, k, firstReceivedAt, partIds, status });
  }
}
