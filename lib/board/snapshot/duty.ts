import { messageOf } from '../../message-of.ts';
import { isAhead } from '../encoding/clock-skew.ts';
import type { BoardRelays } from '../ports.ts';
import type { BoardAnchor } from '../record/anchor.ts';
import { readCurrentRecord } from '../record/installed-record.ts';
import { relaysOf } from '../send/relay-health.ts';
import type { SendPassNeeds } from '../send/send-pass.ts';
import { createSenderTurns, type RunSenderTurn, type SenderTurn } from '../send/sender-turn.ts';
import { BoardHeldError, WriterFenceError, WriterHoldError } from '../session/errors.ts';
import { HELD_BY_POLICY } from '../session/installation.ts';
import { findSnapshotWait, GATE_STORES, type SnapshotWait } from './gate.ts';
import type { SnapshotReadInput } from './read-input.ts';
import { readSnapshotOffThread } from './read-off-thread.ts';
import type { SnapshotReadNeeds, SnapshotReadOutcome } from './read-snapshot.ts';
import { type RoutineSnapshot, readRoutineSnapshot, snapshotProgress } from './routine.ts';
import { countUpdatesSince, readSnapshotCheck, recordSnapshotCheck, snapshotIsStale } from './staleness.ts';
import { createSnapshotWriter, type SnapshotWriterNeeds, type SnapshotWritten } from './write-snapshot.ts';

export type SnapshotDutyNeeds = SnapshotWriterNeeds &
  Pick<SendPassNeeds, 'person' | 'epochs'> & {
    readonly relays: Pick<BoardRelays, 'publish' | 'stored'>;
    readonly read?: (input: SnapshotReadInput, needs: SnapshotReadNeeds) => Promise<SnapshotReadOutcome>;
  };

export type SnapshotDutyResult =
  | SnapshotWritten
  | { readonly status: 'waiting'; readonly reason: 'held' }
  /** `nextAt` is whole seconds. */
  | { readonly status: 'nothing-due'; readonly nextAt: number }
  /** Too few relays gave all that they hold. */
  | { readonly status: 'incomplete' }
  /** The newest one is good enough. */
  | { readonly status: 'checked'; readonly newestAt: number }
  | { readonly status: 'not-keeper' };

/** The facts that this device knows without asking relays. */
type DutyView = {
  readonly isKeeper: boolean;
  /** Whether a member lacks edits that they can't get otherwise. */
  readonly isMemberBehind: boolean;
  /** When to look next, in whole seconds, or null when the newest snapshot is to be looked for now. */
  readonly nextCheckAt: number | null;
  readonly input: SnapshotReadInput;
};

const DAY_SECONDS = 24 * 60 * 60;
/** How often a member looks. The keeper looks each day: relays may lose the snapshot, and nobody can join a board without one. */
const WEEK_SECONDS = 7 * DAY_SECONDS;
/** A snapshot that is not out by then is written anew. */
const RESUMED_SECONDS = 3600;

/**
 * Newcomers begin with a board's newest snapshot, so the keeper's devices see to it that there is a fresh one. A member writes one only when
 * the keeper's has become stale.
 */
export async function runKeeperSnapshotDuty(
  needs: SnapshotDutyNeeds,
  signal: AbortSignal,
): Promise<SnapshotDutyResult> {
  try {
    return await run(needs, createSenderTurns(needs, GATE_STORES), signal);
  } catch (error) {
    signal.throwIfAborted();
    if (isHold(error)) return { status: 'waiting', reason: 'held' };
    throw error;
  }
}

async function run(needs: SnapshotDutyNeeds, turn: RunSenderTurn, signal: AbortSignal): Promise<SnapshotDutyResult> {
  const { relays, fetch, clock, read = readSnapshotOffThread } = needs;
  const { write, send } = createSnapshotWriter(needs, turn, signal);
  const readNewest = (input: SnapshotReadInput) => read(input, { stored: relays.stored, fetch, clock, signal });

  const unfinished = await turn(findUnfinished);
  // a signed snapshot was true when it was signed, whatever waits here by now
  if (unfinished) return send(unfinished);
  const view = await turn(inspectSnapshotDuty);
  if (typeof view === 'string') return { status: 'waiting', reason: view };
  const { isKeeper, isMemberBehind, nextCheckAt, input } = view;
  if (nextCheckAt !== null && !isMemberBehind) return { status: 'nothing-due', nextAt: nextCheckAt };

  const newest = await readNewest(input);
  if (newest.status === 'incomplete') return newest;
  if (isMemberBehind) return write('member-behind');
  if (newest.status === 'none') return isKeeper ? write('missing') : { status: 'not-keeper' };
  const { createdAt, participant } = newest.snapshot;
  if (await turn((step) => noteIfFresh(step, createdAt))) return { status: 'checked', newestAt: createdAt };
  if (isKeeper || participant === input.keeper) return write('stale');

  // the one that was found is this person's own
  const keepers = await readNewest({ ...input, person: input.keeper });
  if (keepers.status === 'incomplete') return keepers;
  return keepers.status === 'found' ? write('stale') : { status: 'not-keeper' };
}

async function findUnfinished({ rows, activity, now }: SenderTurn): Promise<RoutineSnapshot | null> {
  const { boardId, epoch, recordId, person } = activity;
  const snapshot = await readRoutineSnapshot(rows, boardId);
  if (!snapshot || isAhead(snapshot.capturedAt, now) || now - snapshot.capturedAt >= RESUMED_SECONDS) return null;
  const isOwn = snapshot.epoch === epoch && snapshot.recordId === recordId && snapshot.person === person;
  return isOwn && !snapshotProgress(snapshot).isComplete ? snapshot : null;
}

async function inspectSnapshotDuty(step: SenderTurn): Promise<DutyView | SnapshotWait> {
  const { rows, activity, now } = step;
  const { boardId, epoch, person, relays, servers } = activity;
  const wait = await findSnapshotWait(step);
  if (wait) return wait;
  const board = await rows.get('boards');
  const records = await rows.get('records', epoch);
  const epochs = await rows.all('epochs');
  const current = epochs.find((each) => each.epoch === epoch);
  const record = records && current && readCurrentRecord(records, current);
  if (!record || !board?.receiverAnchor) throw new Error(HELD_BY_POLICY);

  const { authority, created, firstHeldEpoch, currentEpoch } = board.receiverAnchor;
  const held = epochs.map(({ keys, winnerId, rekeyCreatedAt }) => ({ keys, winnerId, rekeyCreatedAt }));
  const anchor: BoardAnchor = { boardId, authority, created, firstHeldEpoch, currentEpoch, epochs: held };
  const { keeper } = record.body;
  const isKeeper = keeper === person;
  const sync = await rows.device.get(`peer-sync:${boardId}`);
  const behind = sync?.epoch === epoch && Array.isArray(sync.memberBehind) ? sync.memberBehind : [];
  const counting = (await relaysOf(step)).filter((row) => row.counting).map(({ relay }) => relay);
  return {
    isKeeper,
    isMemberBehind: isKeeper && behind.length > 0,
    nextCheckAt: await findNextCheck(step, isKeeper ? DAY_SECONDS : WEEK_SECONDS),
    input: { anchor, keeper, person, relays, counting, servers, frozenCuts: [], now },
  };
}

async function findNextCheck(step: SenderTurn, pauseSeconds: number): Promise<number | null> {
  const { rows, activity, now } = step;
  const { boardId, epoch } = activity;
  const check = await readSnapshotCheck(rows, boardId, epoch);
  if (!check) return null;
  const { lastCheckAt, newestAt } = check;
  const since = await countUpdatesSince(step, newestAt, check.since);
  if (since.throughSeq !== check.since.throughSeq) await recordSnapshotCheck(rows, boardId, { ...check, since });
  const isOver = isAhead(lastCheckAt, now) || now - lastCheckAt >= pauseSeconds;
  return isOver || snapshotIsStale({ now, newestAt, since }) ? null : lastCheckAt + pauseSeconds;
}

/** Says whether the newest snapshot will do. */
async function noteIfFresh(step: SenderTurn, newestAt: number): Promise<boolean> {
  const { rows, activity, now } = step;
  const { boardId, epoch } = activity;
  const check = await readSnapshotCheck(rows, boardId, epoch);
  const since = await countUpdatesSince(step, newestAt, check?.newestAt === newestAt ? check.since : undefined);
  if (snapshotIsStale({ now, newestAt, since })) return false;
  await recordSnapshotCheck(rows, boardId, { epoch, lastCheckAt: now, newestAt, since });
  return true;
}

/** Reasons to try again later. */
const HOLDS = [
  HELD_BY_POLICY,
  'Current board record is unavailable',
  'Current board subkey certificate is absent',
  'Device credential is absent',
  'Device credential is expired',
  'Sender clock is held',
];

const isHold = (error: unknown): boolean =>
  error instanceof BoardHeldError ||
  error instanceof WriterHoldError ||
  error instanceof WriterFenceError ||
  HOLDS.some((text) => messageOf(error).startsWith(text));
