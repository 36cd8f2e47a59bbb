import { utf8 } from '../../crypto/bytes.ts';
import type { NostrEvent } from '../../nostr/event.ts';
import type { JudgedRow } from '../store/received-rows.ts';
import type { SignedRow } from '../store/sent-rows.ts';
import type { ArrivedEdit, ArrivedPart, ReceiveContext, ReceiveResult } from './context.ts';
import { deleteInbox } from './inbox.ts';
import { trimJudgedUpdates } from './judged.ts';
import { deleteWhole, markRefused, markTaken } from './whole-marks.ts';

/** What became of an edit, for good or until the records of the board say otherwise. */
export type Outcome = {
  readonly status: Extract<SignedRow, { origin: 'remote' }>['status'];
  /** Keeps the event, so that it can be judged again. */
  readonly judgement?: Pick<JudgedRow, 'reason' | 'rejection' | 'missing'>;
};

/** None of the edit's events is looked at again. */
export async function settleEdit(context: ReceiveContext, edit: ArrivedEdit, outcome: Outcome): Promise<void> {
  for (const part of edit.parts) await settlePart(context, part, outcome);
  const { turn, now } = context;
  if (!edit.whole) return;
  if (outcome.status === 'refused') await deleteWhole(turn.rows, edit.whole);
  else await markTaken(turn.rows, edit.whole, now);
}

/** Refuses an edit. One in several parts leaves a mark, which refuses whatever else comes of it. */
export async function refuseEdit(
  context: ReceiveContext,
  edit: Pick<ArrivedEdit, 'parts' | 'whole'>,
  reason: string,
  status: 'refused' | 'blocked' = 'refused',
): Promise<ReceiveResult> {
  const { turn, now } = context;
  const isJudged = status === 'refused' && !edit.whole;
  const outcome = { status, ...(isJudged && { judgement: { reason: 'refused', rejection: reason } as const }) };
  for (const part of edit.parts) await settlePart(context, part, outcome);
  if (isJudged) await trimJudgedUpdates(turn.rows);
  if (edit.whole) await markRefused(turn.rows, edit.whole, reason, now);
  return status === 'blocked' ? { status } : { status, reason };
}

export async function settlePart(context: ReceiveContext, part: ArrivedPart, outcome: Outcome): Promise<void> {
  const { turn, boardId, epoch, now } = context;
  const { rows, counters } = turn;
  const { event, participant, device, relays, row } = part;
  const { status, judgement } = outcome;
  const of = { boardId, eventId: event.id, epoch, participant, device, relays };
  const judged = judgement && { judgement: judgement.reason };

  const writes = [putSigned(), rows.delete('future', event.id)];
  if (row) writes.push(deleteInbox(turn, row));
  if (status === 'blocked') writes.push(rows.put('blocked', { boardId, eventId: event.id, participant }));
  if (judgement) {
    const kept: JudgedRow = {
      ...of,
      event,
      byteLength: byteLengthOf(event),
      receivedAt: row?.receivedAt ?? now,
      rateCounted: true,
      ...judgement,
      ...(row?.whole && { whole: row.whole }),
      ...(part.isRetiredOwn && { retiredOwn: true }),
    };
    writes.push(rows.put('judged', kept));
  }
  await Promise.all(writes);

  async function putSigned(): Promise<void> {
    const own = part.isRetiredOwn ? await rows.get('signed', event.id) : undefined;
    if (own?.origin === 'local') {
      const { judgement: _, ...unjudged } = own;
      return rows.put('signed', { ...unjudged, ...judged, judgedBelowK: counters.retiredBelowK ?? 0 });
    }
    const receivedAt = Math.floor((row?.receivedAt ?? now) / 1000);
    const createdAt = event.created_at;
    return rows.put('signed', { ...of, origin: 'remote', event, status, createdAt, receivedAt, ...judged });
  }
}

export const byteLengthOf = (event: NostrEvent): number => utf8(JSON.stringify(event)).length;
