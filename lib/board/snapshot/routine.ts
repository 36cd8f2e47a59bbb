import * as Y from 'yjs';
import { MAX_PART_BYTES, MAX_PARTS } from '../encoding/kinds.ts';
import { canonicalStateVector } from '../encoding/state-vector.ts';
import type { Published } from '../relays/publish.ts';
import { afterSending, hasReturned, keepSigned, NOT_SENT, offerPart, type PartOffer } from '../send/offer-parts.ts';
import { relaysOf } from '../send/relay-health.ts';
import type { SenderTurn, SigningKeys } from '../send/sender-turn.ts';
import { nextSigningDate } from '../send/variants.ts';
import type { BoardActivity } from '../session/activity.ts';
import type { BoardRows } from '../store/rows.ts';
import type { Delivery, SaidNote } from '../store/sent-rows.ts';
import { MAX_STATE_BYTES } from './check-state.ts';
import { findSnapshotWait, type SnapshotWait } from './gate.ts';
import type { SignedState } from './sign-state.ts';

/** No snapshot was found, the newest one is stale, or a member has missed edits that they can't get otherwise. */
export type SnapshotTrigger = 'missing' | 'stale' | 'member-behind';

/** Why there is none now: it is too large for events where no file server takes it, the board is another one by now, or too many were sent. */
export type SnapshotRefusal = SnapshotWait | 'too-large' | 'changed' | 'spent';

/** A snapshot on its way to the relays. Dates are whole seconds. */
export type RoutineSnapshot = Delivery & {
  readonly epoch: number;
  readonly recordId: string;
  readonly person: string;
  readonly trigger: SnapshotTrigger;
  readonly capturedAt: number;
  /** The last edit in it, as numbered in `docUpdates`. */
  readonly throughSeq: number;
  readonly relays: readonly string[];
  readonly snapshotIds: readonly string[];
  readonly noteIds: readonly string[];
  /** What the note says. */
  readonly said: SaidNote;
};

/** The board at one moment, with all that it takes to sign it. */
export type CapturedBoard = Pick<RoutineSnapshot, 'trigger' | 'capturedAt' | 'throughSeq' | 'relays'> & {
  readonly activity: BoardActivity;
  readonly state: Uint8Array<ArrayBuffer>;
};

/** The largest snapshot that fits into events. */
export const MAX_INLINE_BYTES = MAX_PART_BYTES * MAX_PARTS.s;
const MAX_VECTOR_BYTES = MAX_PART_BYTES * MAX_PARTS.m;

const DAY_SECONDS = 24 * 60 * 60;
/** The most parts that a member may send in a day: readers leave out those of a member who sends more. */
const MOST_DAILY_PARTS = 128;

export async function captureRoutineSnapshot(
  turn: SenderTurn,
  trigger: SnapshotTrigger,
  keys: Pick<SigningKeys, 'samples'>,
): Promise<CapturedBoard | SnapshotRefusal> {
  const { doc, counters, activity } = turn;
  const wait = await findSnapshotWait(turn);
  if (wait) return wait;
  const state = Y.encodeStateAsUpdate(doc) as Uint8Array<ArrayBuffer>;
  const most = activity.servers.length > 0 ? MAX_STATE_BYTES : MAX_INLINE_BYTES;
  if (state.length > most || canonicalStateVector(doc).length > MAX_VECTOR_BYTES) return 'too-large';
  const counting = (await relaysOf(turn)).filter((row) => row.counting).map(({ relay }) => relay);
  return {
    trigger,
    activity,
    state,
    capturedAt: await nextSigningDate(turn, keys),
    throughSeq: counters.nextDocSeq - 1,
    relays: counting.length > 0 ? counting : activity.relays,
  };
}

/** Keeps a snapshot until it has arrived. */
export async function keepRoutineSnapshot(
  turn: SenderTurn,
  { activity: before, trigger, capturedAt, throughSeq, relays }: CapturedBoard,
  { svh, snapshot, note }: SignedState,
): Promise<RoutineSnapshot | SnapshotRefusal> {
  const { rows, activity, counters, save } = turn;
  const { boardId, epoch, recordId, person, credential } = activity;
  const isSame = epoch === before.epoch && recordId === before.recordId && activity.generation === before.generation;
  if (!isSame) return 'changed';
  if (!(await reserveSnapshotBudget(turn, capturedAt, snapshot.length))) return 'spent';
  const replaced = await readRoutineSnapshot(rows, boardId);
  for (const eventId of replaced?.snapshotIds ?? []) await rows.delete('signed', eventId);
  const kept: RoutineSnapshot = {
    ...NOT_SENT,
    epoch,
    recordId,
    person,
    trigger,
    capturedAt,
    throughSeq,
    relays,
    snapshotIds: await keepSigned(turn, snapshot, { snapshotKind: 'snapshot' }),
    noteIds: await keepSigned(turn, note, { snapshotKind: 'note' }),
    said: { epoch, at: capturedAt, sh: svh, credentialId: credential.id },
  };
  await writeRoutineSnapshot(rows, boardId, kept);
  if (trigger === 'member-behind') {
    const sync = await rows.device.get(`peer-sync:${boardId}`);
    if (sync) await rows.device.put({ ...sync, snapshotAfter: capturedAt, memberBehind: [] });
  }
  save({ lastSignedAt: Math.max(capturedAt, counters.lastSignedAt ?? 0) });
  return kept;
}

export async function readRoutineSnapshot({ device }: BoardRows, boardId: string): Promise<RoutineSnapshot | null> {
  const row = await device.get(routineId(boardId));
  return (row?.snapshot as RoutineSnapshot | undefined) ?? null;
}

/** A note says what is in a snapshot, so it waits until some relay has that. */
export async function offerSnapshotPart(turn: SenderTurn, relay: string): Promise<PartOffer> {
  const { rows, activity } = turn;
  const snapshot = await readRoutineSnapshot(rows, activity.boardId);
  if (!snapshot || snapshot.recordId !== activity.recordId) return { next: 'nothing' };
  const { snapshotIds, noteIds } = snapshot;
  const isThere = snapshot.relays.some((each) => hasReturned(snapshot, each, snapshotIds));
  return offerPart(turn, snapshot, relay, isThere ? [...snapshotIds, ...noteIds] : snapshotIds);
}

export async function recordSnapshotPart(turn: SenderTurn, result: Published): Promise<void> {
  const { rows, activity, nowMs, save } = turn;
  const { boardId } = activity;
  const snapshot = await readRoutineSnapshot(rows, boardId);
  const isPart = snapshot && [...snapshot.snapshotIds, ...snapshot.noteIds].includes(result.eventId);
  if (!isPart) return;
  const next = { ...snapshot, ...afterSending(snapshot, result, nowMs) };
  await writeRoutineSnapshot(rows, boardId, next);
  if (snapshotProgress(next).hasArrived) save({ snapshotNote: snapshot.said, noteDue: null });
}

/** How far a snapshot has come: newcomers find one that has arrived, and nothing is left to do for a complete one. */
export function snapshotProgress(
  snapshot: Pick<RoutineSnapshot, 'relays' | 'snapshotIds' | 'noteIds' | 'returnedBy'> & Delivery,
) {
  const { relays, snapshotIds, noteIds } = snapshot;
  const have = (ids: readonly string[]) => relays.filter((relay) => hasReturned(snapshot, relay, ids));
  return {
    hasArrived: have(snapshotIds).length > 0 && have(noteIds).length > 0,
    isComplete: have([...snapshotIds, ...noteIds]).length === relays.length,
  };
}

/** Takes the share of what this device may send in a day. */
async function reserveSnapshotBudget({ rows, activity }: SenderTurn, at: number, count: number): Promise<boolean> {
  const id = `sender:1471:${activity.boardId}:${activity.device}`;
  const day = Math.floor(at / DAY_SECONDS);
  const row = await rows.device.get(id);
  const sent = row?.day === day ? Number(row.count) : 0;
  if (sent + count > MOST_DAILY_PARTS) return false;
  await rows.device.put({ id, day, count: sent + count });
  return true;
}

const writeRoutineSnapshot = ({ device }: BoardRows, boardId: string, snapshot: RoutineSnapshot): Promise<void> =>
  device.put({ id: routineId(boardId), boardId, snapshot });

const routineId = (boardId: string) => `snapshot:${boardId}:routine`;
