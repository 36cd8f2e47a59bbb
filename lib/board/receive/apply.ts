import * as Y from 'yjs';
import { deriveClientId, devicePrefix, ID_BUDGET } from '../encoding/client-ids.ts';
import type { ClientRow } from '../store/document-rows.ts';
import type { ClockId } from '../store/received-rows.ts';
import { analyseRemoteUpdate, type UpdateAnalysis } from './analyse.ts';
import type { ArrivedEdit, ArrivedPart, ReceiveContext, ReceiveResult } from './context.ts';
import { createOwnClients } from './identities.ts';
import { trimJudgedUpdates } from './judged.ts';
import { voidedClocks } from './policy.ts';
import { chargeRate } from './rates.ts';
import { findFieldConflicts } from './replaced.ts';
import { type Outcome, refuseEdit, settleEdit, settlePart } from './settle.ts';
import { stagePart } from './stage.ts';
import type { VoidedClocks } from './struct-graph.ts';

/** A client id under which an edit may write. */
type PostedId = {
  readonly clientId: number;
  readonly k: number;
  readonly device: string;
  readonly row?: ClientRow | undefined;
};

type Ready = Extract<UpdateAnalysis, { status: 'ready' }>;

/** Client ids in one epoch of all devices that did not come from the one before. */
const MOST_NEW_IDS = 512;

/** Brings an edit into the document, or finds out why not. `rejection` says why it does not count, whatever it holds. */
export async function applyEdit(
  context: ReceiveContext,
  edit: ArrivedEdit,
  rejection?: string,
): Promise<ReceiveResult> {
  const { turn, view, voided } = context;
  const [ids, isCharged] = await Promise.all([postedIds(context, [edit]), chargeEdit(context, edit)]);
  if (!isCharged) return { status: 'rate-dropped' };
  if (ids.some(isTaken)) return refuseEdit(context, edit, 'client id collision');
  if (!rejection && (await isOverQuota(context, ids))) {
    return { status: 'deferred', reason: 'epoch id quota exceeded' };
  }
  if (rejection) {
    await noteIds(context, ids, new Map());
    await settleEdit(context, edit, { status: 'refused', judgement: { reason: 'refused', rejection } });
    await trimJudgedUpdates(turn.rows);
    return { status: 'refused', reason: rejection };
  }

  const known = voidedClocks(view, voided);
  const analysis = analyseRemoteUpdate(turn.doc, edit.payload.yBytes, known, turn.apply);
  switch (analysis.status) {
    case 'invalid':
      return refuseEdit(context, edit, analysis.reason);
    case 'poison':
      return refuseEdit(context, edit, analysis.reason, 'blocked');
    case 'waiting': {
      const isVoiding = await storeVoided(context, known, analysis.voided);
      await noteIds(context, ids, new Map());
      const kept = await keepWaiting(context, edit, analysis.missing);
      return isVoiding ? { ...kept, freesOthers: true } : kept;
    }
    case 'ready':
      return storeReady(context, [edit], ids, known, analysis);
  }
}

/** Edits that wait for each other: nothing changes unless all of them can enter the document as one. */
export async function applyTogether(context: ReceiveContext, edits: readonly ArrivedEdit[]): Promise<ReceiveResult> {
  const { turn, view, voided } = context;
  const waiting: ReceiveResult = { status: 'staged', reason: 'ready' };
  const ids = await postedIds(context, edits);
  const whole = joinUpdates(edits, turn.doc);
  if (!whole || ids.some(isTaken) || (await isOverQuota(context, ids))) return waiting;
  const known = voidedClocks(view, voided);
  const analysis = analyseRemoteUpdate(turn.doc, whole, known, turn.apply);
  return analysis.status === 'ready' ? storeReady(context, edits, ids, known, analysis) : waiting;
}

/** Without what the document has: between that and the rest there may be gaps. */
function joinUpdates(edits: readonly ArrivedEdit[], doc: Y.Doc): Uint8Array | null {
  try {
    const joined = Y.mergeUpdates(edits.map(({ payload }) => payload.yBytes));
    return Y.diffUpdate(joined, Y.encodeStateVector(doc));
  } catch {
    return null;
  }
}

async function storeReady(
  context: ReceiveContext,
  edits: readonly ArrivedEdit[],
  ids: readonly PostedId[],
  known: VoidedClocks,
  { candidate, liveBytes, liveEnds, voided, hadDead }: Ready,
): Promise<ReceiveResult> {
  const { turn, boardId, epoch, device } = context;
  const { rows, counters, doc } = turn;
  const status = liveBytes ? 'applied' : 'covered';
  const outcome: Outcome = { status, ...(hadDead && { judgement: { reason: 'dead' } }) };
  const writes = [noteIds(context, ids, liveEnds), ...edits.map((edit) => settleEdit(context, edit, outcome))];
  if (liveBytes) {
    const isOwn = createOwnClients(boardId, device);
    turn.showReplaced(findFieldConflicts(doc, candidate, (client) => isOwn(client, counters.k)));
    const eventIds = edits.flatMap(({ parts }) => parts.map(({ event }) => event.id));
    const [{ event, device: devicePubkey }] = (edits[0] as ArrivedEdit).parts;
    const seq = counters.nextDocSeq;
    const of = { boardId, seq, epoch, devicePubkey, eventId: event.id, eventIds };
    writes.push(rows.put('docUpdates', { ...of, origin: 'remote', bytes: liveBytes }));
    writes.push(...Array.from(liveEnds, ([clientId, end]) => noteSeen(context, clientId, end)));
    turn.save({ nextDocSeq: seq + 1 });
  }
  await Promise.all(writes);
  const isVoiding = await storeVoided(context, known, voided);
  if (hadDead) await trimJudgedUpdates(rows);
  const isMissed = counters.missedClients?.some((client) => liveEnds.has(client)) ?? false;
  return { status, freesOthers: isVoiding || isMissed };
}

async function noteSeen(
  { turn: { rows }, boardId, epoch }: ReceiveContext,
  clientId: number,
  end: number,
): Promise<void> {
  const seen = await rows.get('seen', epoch, clientId);
  await rows.put('seen', { boardId, epoch, clientId, hi: Math.max(end, seen?.hi ?? 0) });
}

async function keepWaiting(
  context: ReceiveContext,
  edit: ArrivedEdit,
  missing: readonly ClockId[],
): Promise<ReceiveResult> {
  const { turn } = context;
  const { whole, parts, payload } = edit;
  const writes = Array.from(payload.ranges, ([client, { start, end }]) => [client, start, end] as const);
  const missed = new Set(turn.counters.missedClients);
  // a waiting edit may wait for this one
  const freesOthers = writes.some(([client]) => missed.has(client));
  for (const { client } of missing) missed.add(client);
  if (missed.size !== turn.counters.missedClients?.length) turn.save({ missedClients: [...missed] });
  if (!whole) {
    const kept = await stagePart(context, parts[0], { reason: 'ready', missing, writes, rateCounted: true });
    return { ...kept, freesOthers };
  }
  await turn.rows.put('receiverWholes', { ...whole, missing, writes });
  return { status: 'staged', reason: 'multipart', freesOthers };
}

async function postedIds({ boardId, turn }: ReceiveContext, edits: readonly ArrivedEdit[]): Promise<PostedId[]> {
  const ids = new Map<number, Omit<PostedId, 'row'>>();
  for (const { parts, payload } of edits) {
    const { device } = parts[0];
    for (const k of payload.k) {
      const clientId = deriveClientId(boardId, device, k);
      ids.set(clientId, { clientId, k, device });
    }
  }
  return Promise.all(
    Array.from(ids.values(), async ({ clientId, k, device }) => {
      return { clientId, k, device, row: await turn.rows.get('clients', clientId) };
    }),
  );
}

/**
 * Whether another device uses the id. With enough time, a member can find a key whose ids meet those of another device: the first to write
 * keeps them.
 */
const isTaken = ({ row, device }: PostedId) => row !== undefined && row.devicePrefix !== devicePrefix(device);

const isOfEpoch = ({ madeEpochs, postedEpochs }: ClientRow, epoch: number) =>
  madeEpochs.includes(epoch) || postedEpochs.includes(epoch);

async function isOverQuota({ turn, epoch, view }: ReceiveContext, ids: readonly PostedId[]): Promise<boolean> {
  const fresh = ids.filter(({ row }) => !row || !isOfEpoch(row, epoch));
  if (fresh.length === 0 || view.closing) return false;
  const prefixes = (await turn.rows.all('clients'))
    .filter((row) => isOfEpoch(row, epoch))
    .map((row) => row.devicePrefix);
  prefixes.push(...fresh.map(({ device }) => devicePrefix(device)));
  const kept = new Set(view.priorClosings?.find((cut) => cut.epoch === epoch - 1)?.keep);
  const isNew = (prefix: string) => !kept.has(prefix);
  return fresh.some(({ device }) => {
    const own = devicePrefix(device);
    const ownCount = prefixes.filter((prefix) => prefix === own).length;
    return ownCount > ID_BUDGET || (isNew(own) && prefixes.filter(isNew).length > MOST_NEW_IDS);
  });
}

async function noteIds(
  { turn: { rows }, boardId, epoch }: ReceiveContext,
  ids: readonly PostedId[],
  liveEnds: ReadonlyMap<number, number>,
): Promise<void> {
  for (const { clientId, k, device, row } of ids) {
    const made = new Set(row?.madeEpochs);
    if (liveEnds.has(clientId)) made.add(epoch);
    const posted = new Set(row?.postedEpochs).add(epoch);
    const isKnown = row?.k === k && made.size === row.madeEpochs.length && posted.size === row.postedEpochs.length;
    if (isKnown) continue;
    const of = { boardId, clientId, k, devicePrefix: devicePrefix(device) };
    await rows.put('clients', { ...of, madeEpochs: [...made], postedEpochs: [...posted] });
  }
}

/** False when a part came too often: the others of its edit stay. */
async function chargeEdit(context: ReceiveContext, { parts, whole }: ArrivedEdit): Promise<boolean> {
  const { turn, boardId } = context;
  const dropped: ArrivedPart[] = [];
  for (const part of parts) {
    if (part.row?.rateCounted || (await chargeRate(turn.rows, boardId, part))) continue;
    await settlePart(context, part, { status: 'rate-dropped' });
    dropped.push(part);
  }
  if (dropped.length > 0 && whole) {
    const partIds = whole.partIds.filter((id) => !dropped.some(({ event }) => event.id === id));
    await turn.rows.put('receiverWholes', { ...whole, status: 'incomplete', partIds });
  }
  return dropped.length === 0;
}

/** Says whether there was anything new. */
async function storeVoided(
  { turn, boardId }: ReceiveContext,
  known: VoidedClocks,
  voided: VoidedClocks,
): Promise<boolean> {
  const lowered = [...voided].filter(([client, from]) => from < (known.get(client) ?? Number.POSITIVE_INFINITY));
  for (const [clientId, from] of lowered) await turn.rows.put('voided', { boardId, clientId, from });
  return lowered.length > 0;
}
