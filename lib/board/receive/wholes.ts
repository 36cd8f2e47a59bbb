import { toHex } from '../../crypto/bytes.ts';
import { sha256 } from '../../crypto/hash.ts';
import type { BoardTurn } from '../ports.ts';
import type { WholePart, WholeRow } from '../store/received-rows.ts';
import { reassembleParts } from '../wire/parts.ts';
import { checkWholeUpdate } from '../wire/payloads.ts';
import { applyEdit } from './apply.ts';
import type { ArrivedEdit, ArrivedPart, ReceiveContext, ReceiveResult } from './context.ts';
import { deleteInbox } from './inbox.ts';
import { judgeUpdatePolicy } from './policy.ts';
import { chargeRate } from './rates.ts';
import { readPart } from './read-part.ts';
import { refuseEdit, settlePart } from './settle.ts';
import { stagePart } from './stage.ts';

/** The most incomplete edits of each device, so that no member fills the place with beginnings. */
const MOST_INCOMPLETE = 2;
const LIFETIME_MS = 7 * 24 * 60 * 60 * 1000;

/** Takes one part of an edit, and the edit once all of it is there. */
export async function receiveWholePart(context: ReceiveContext, part: ArrivedPart): Promise<ReceiveResult> {
  const { turn, boardId, epoch, stream, now, view } = context;
  const { event, device, participant, payload, row } = part;
  const { k, sh, of, i, yBytes } = payload;
  const known = await turn.rows.get('receiverWholes', epoch, stream, device, sh, of);
  if (known?.status === 'refused') {
    const reason = known.reason ?? 'multipart repeated fields differ';
    await settlePart(context, part, { status: 'refused' });
    return { status: 'refused', reason };
  }
  if (row?.whole && known) {
    await stagePart(context, part, { reason: row.reason, whole: row.whole });
    return known.status === 'waiting' ? { status: 'duplicate' } : completeWhole(context, known);
  }
  if (!known) {
    const others = await turn.rows.all('receiverWholes', epoch, stream, device);
    const begun = others.filter(
      ({ status, firstReceivedAt }) => status === 'incomplete' && isFresh(firstReceivedAt, now),
    );
    if (begun.length >= MOST_INCOMPLETE) return { status: 'inbox-full' };
  }

  const verdict = judgeUpdatePolicy(epoch, participant, device, payload, view);
  const reason = verdict.kind === 'wait' ? verdict.reason : 'ready';
  const isAdmitted = reason === 'multipart';
  if (isAdmitted && !(await chargeRate(turn.rows, boardId, part))) {
    await settlePart(context, part, { status: 'rate-dropped' });
    return { status: 'rate-dropped' };
  }
  const place: WholePart = { stream, sh, of, i, k, partHash: toHex(sha256(yBytes)) };
  const staged = await stagePart(context, part, { reason, whole: place, ...(isAdmitted && { rateCounted: true }) });
  if (staged.status === 'inbox-full') return staged;

  const opened = { boardId, epoch, stream, device, sh, of, k, firstReceivedAt: now, partIds: [] };
  const { partIds, ...whole } = known ?? opened;
  const next: WholeRow = { ...whole, partIds: [...new Set([...partIds, event.id])], status: 'incomplete' };
  await turn.rows.put('receiverWholes', next);
  return next.partIds.length < of ? staged : completeWhole(context, next);
}

/** Brings an edit into the document whose parts are all there. */
export async function completeWhole(context: ReceiveContext, whole: WholeRow): Promise<ReceiveResult> {
  const edit = await readWhole(context, whole);
  if ('status' in edit) return edit;
  const { epoch, view } = context;
  let rejection: string | undefined;
  for (const { participant, device } of edit.parts) {
    const verdict = judgeUpdatePolicy(epoch, participant, device, edit.payload, view);
    if (verdict.kind === 'wait') return { status: 'staged', reason: verdict.reason };
    if (verdict.kind === 'judge') rejection ??= verdict.reason;
  }
  return applyEdit(context, edit, rejection);
}

/** Gives what to answer when it can't be put together, for now or for good. */
export async function readWhole(context: ReceiveContext, whole: WholeRow): Promise<ArrivedEdit | ReceiveResult> {
  const { turn, boardId } = context;
  const parts: ArrivedPart[] = [];
  for (const eventId of whole.partIds) {
    const row = await turn.rows.get('inbox', eventId);
    const part = row && readPart(context, row.event, row.relays ?? [], { row, isVerified: true });
    if (part && 'payload' in part) parts.push(part);
  }
  const [first, ...others] = parts;
  const waiting: ReceiveResult = { status: 'staged', reason: 'multipart' };
  if (!first) return waiting;

  const refuse = (reason: string) => refuseEdit(context, { parts: [first, ...others], whole }, reason);
  const isSame = (part: ArrivedPart) => JSON.stringify(part.payload.k) === JSON.stringify(whole.k);
  if (!parts.every(isSame)) return refuse('multipart repeated fields differ');
  const places = new Set(parts.map(({ payload }) => payload.i));
  if (places.size < parts.length) return refuse('multipart index repeats with different signed bytes');
  if (places.size < whole.of) return waiting;

  const joined = reassembleParts(
    parts.map(({ payload }) => payload),
    whole.sh,
  );
  if (!joined.ok) return refuse(joined.reason);
  const ranges = checkWholeUpdate(joined.value, whole, { boardId, device: whole.device });
  if (!ranges.ok) return refuse(ranges.reason);
  const complete: WholeRow = { ...whole, status: 'waiting' };
  if (whole.status !== 'waiting') await turn.rows.put('receiverWholes', complete);
  const payload = { k: whole.k, ranges: ranges.value, yBytes: joined.value };
  return { parts: [first, ...others], payload, whole: complete };
}

/** What is not complete after a week will never be. */
export async function expireWholes(turn: BoardTurn, now: number): Promise<void> {
  for (const { status, firstReceivedAt, partIds, epoch, stream, device, sh, of } of await turn.rows.all(
    'receiverWholes',
  )) {
    if (status === 'waiting' || isFresh(firstReceivedAt, now)) continue;
    for (const eventId of partIds) {
      const row = await turn.rows.get('inbox', eventId);
      if (row) await deleteInbox(turn, row);
    }
    await turn.rows.delete('receiverWholes', epoch, stream, device, sh, of);
  }
}

const isFresh = (receivedAt: number, now: number) => now - receivedAt < LIFETIME_MS;
