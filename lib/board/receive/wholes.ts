import { toHex } from '../../crypto/bytes.ts';
import { sha256 } from '../../crypto/hash.ts';
import type { BoardTurn } from '../ports.ts';
import type { WholePart, WholeRow } from '../store/received-rows.ts';
import { onePerPlace, reassembleParts } from '../wire/parts.ts';
import { checkWholeUpdate } from '../wire/payloads.ts';
import { applyEdit } from './apply.ts';
import type { ArrivedEdit, ArrivedPart, ReceiveContext, ReceiveResult } from './context.ts';
import { deleteInbox } from './inbox.ts';
import { judgeUpdatePolicy } from './policy.ts';
import { chargeRate } from './rates.ts';
import { readPart } from './read-part.ts';
import { refuseEdit, settlePart } from './settle.ts';
import { stagePart } from './stage.ts';
import { deleteWhole, isTaken } from './whole-marks.ts';

/**
 * The most edits of each device that may be on their way here, so that no member fills the place with beginnings. One that is not complete
 * after an hour was probably cut short: the device may have joined it with others since, or written it anew.
 */
const MOST_INCOMPLETE = 2;
const ON_ITS_WAY_MS = 60 * 60 * 1000;
const DAY_MS = 24 * 60 * 60 * 1000;
const LIFETIME_MS = 7 * DAY_MS;
/** For so long, relays may give further parts of an edit that is in the document. */
const ON_RELAYS_MS = 90 * DAY_MS;

/** Takes one part of an edit, and the edit once all of it is there. */
export async function receiveWholePart(context: ReceiveContext, part: ArrivedPart): Promise<ReceiveResult> {
  const { turn, boardId, epoch, stream, now, view } = context;
  const { event, device, participant, payload, row } = part;
  const { k, sh, of, i, yBytes } = payload;
  const before = await turn.rows.get('receiverWholes', epoch, stream, device, sh, of);
  const known = isTaken(before) && (await isOfferedAgain(turn, event.id)) ? undefined : before;
  const isWhole = isTaken(known) || (known?.status === 'waiting' && !row?.whole);
  if (isWhole) {
    if (row) await deleteInbox(turn, row);
    return { status: 'duplicate' };
  }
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
      ({ status, firstReceivedAt }) => status === 'incomplete' && now - firstReceivedAt < ON_ITS_WAY_MS,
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
  const found: ArrivedPart[] = [];
  for (const eventId of whole.partIds) {
    const row = await turn.rows.get('inbox', eventId);
    const part = row && readPart(context, row.event, row.relays ?? [], { row, isVerified: true });
    if (part && 'payload' in part) found.push(part);
  }
  const [first, ...others] = found;
  const waiting: ReceiveResult = { status: 'staged', reason: 'multipart' };
  if (!first) return waiting;

  const refuse = (reason: string) => refuseEdit(context, { parts: [first, ...others], whole }, reason);
  const isSame = (part: ArrivedPart) => JSON.stringify(part.payload.k) === JSON.stringify(whole.k);
  if (!found.every(isSame)) return refuse('multipart repeated fields differ');
  const parts = onePerPlace([first, ...others]);
  if (!parts) return refuse('multipart index repeats with different bytes');
  const next = await letGoOfRepeated(context, whole, found, parts);
  if (parts.length < whole.of) return waiting;

  const joined = reassembleParts(
    parts.map(({ payload }) => payload),
    whole.sh,
  );
  if (!joined.ok) return refuse(joined.reason);
  const ranges = checkWholeUpdate(joined.value, whole, { boardId, device: whole.device });
  if (!ranges.ok) return refuse(ranges.reason);
  const complete: WholeRow = { ...next, status: 'waiting' };
  if (whole.status !== 'waiting') await turn.rows.put('receiverWholes', complete);
  const payload = { k: whole.k, ranges: ranges.value, yBytes: joined.value };
  return { parts, payload, whole: complete };
}

/** Parts of a sending that was cut short, and that came again when the edit was signed anew. */
async function letGoOfRepeated(
  { turn }: ReceiveContext,
  whole: WholeRow,
  found: readonly ArrivedPart[],
  parts: readonly ArrivedPart[],
): Promise<WholeRow> {
  if (found.length === parts.length) return whole;
  const repeated = found.filter((part) => !parts.includes(part));
  for (const { row } of repeated) if (row) await deleteInbox(turn, row);
  const partIds = whole.partIds.filter((id) => !repeated.some(({ event }) => event.id === id));
  const next = { ...whole, partIds };
  await turn.rows.put('receiverWholes', next);
  return next;
}

/** Whether the event has been taken before, and the document has been built anew since. */
const isOfferedAgain = async ({ rows }: BoardTurn, eventId: string): Promise<boolean> => {
  const signed = await rows.get('signed', eventId);
  return signed?.origin === 'remote' && signed.status === 'reoffer';
};

/** What is not complete after a week will never be. */
export async function expireWholes(turn: BoardTurn, now: number): Promise<void> {
  for (const whole of await turn.rows.all('receiverWholes')) {
    const { status, firstReceivedAt, partIds } = whole;
    const isKept = isTaken(whole) ? now - firstReceivedAt < ON_RELAYS_MS : isFresh(firstReceivedAt, now);
    if (status === 'waiting' || isKept) continue;
    for (const eventId of partIds) {
      const row = await turn.rows.get('inbox', eventId);
      if (row) await deleteInbox(turn, row);
    }
    await deleteWhole(turn.rows, whole);
  }
}

const isFresh = (receivedAt: number, now: number) => now - receivedAt < LIFETIME_MS;
