import * as Y from 'yjs';
import { isRecord, isWholeNumber } from '../../check.ts';
import { devicePrefix } from '../encoding/client-ids.ts';
import { isAhead } from '../encoding/clock-skew.ts';
import { canonicalStateVector, type StateVector } from '../encoding/state-vector.ts';
import type { BoardTurn } from '../ports.ts';
import { documentDigest } from '../snapshot/check-state.ts';
import type { Plain } from '../store/plain.ts';
import type { DeviceRow } from '../store/row-types.ts';
import type { BoardRows } from '../store/rows.ts';
import type { RepairStep } from './needs.ts';
import { createNoteReader } from './peer-notes.ts';
import {
  followPeer,
  isMissingHere,
  isMissingThere,
  type LagReason,
  lagBehind,
  type OwnBoard,
  type PeerNote,
  type PeerStanding,
} from './peer-standing.ts';
import { readSnapshotPolicy } from './snapshot-policy.ts';

/** How this device stands with the others on a board. Times are whole seconds. */
export type PeerSync = {
  readonly epoch: number;
  /** Nothing is said of differences for a while after this. */
  readonly caughtUpAt: number;
  /** When all was read from the relays, and when the document was built anew. */
  readonly fullAt?: number;
  readonly reloadAt?: number;
  readonly reloadedSnapshot?: string;
  /** When this device last looked in the newest snapshot in vain for what is missing here. */
  readonly lookedAt?: number;
  /** Edits wait to be looked at again since then. */
  readonly isReoffering?: boolean;
  /** Events that were given back to a relay, as `id:relay`, and when they were looked for last. */
  readonly offers: readonly string[];
  readonly offeredAt?: number;
  /** People who lack something that is there, also the keeper on another computer, and when a snapshot was made for them. */
  readonly memberBehind: readonly string[];
  readonly snapshotAfter?: number;
  readonly standings: readonly PeerStanding[];
};

/** What is to be done next. Each comes once a day at most, and the next one only when that was not enough. */
export type PeerVerdict = {
  readonly step:
    | 'none'
    /** Read all that relays hold. */
    | 'refetch'
    /** Build the board anew from a snapshot. */
    | 'reload'
    /** Neither has helped. Only a newer snapshot can. */
    | 'w3'
    /** Look whether the newest snapshot has what is missing here. It may be that nobody has it. */
    | 'look';
  readonly reason: LagReason | null;
  readonly snapshotId?: string | undefined;
  /** The state vector of a trusted member who lacks edits for long: relays may have lost them. */
  readonly lacked: StateVector | null;
  /** What the keeper said last of their board, when that has lacked something for long. */
  readonly keeperLacks: PeerNote | null;
};

export const PEER_STORES = ['clients', 'docUpdates', 'inbox', 'outbox', 'receiverWholes', 'signed'] as const;

const SETTLING_SECONDS = 600;
const HOUR_SECONDS = 60 * 60;
const DAY_SECONDS = 24 * HOUR_SECONDS;
/** Stands for the edits that wait here for others: they show as well what is missing. */
const WAITING = 'waiting';

/** Compares this board with what others say of theirs. */
export function createPeerInspector(): (step: RepairStep) => Promise<PeerVerdict> {
  const readNotes = createNoteReader();
  const digest = createDigest();

  return async ({ turn, activity, now }) => {
    const { rows } = turn;
    const known = await readPeerSync(rows, activity.boardId, activity.epoch);
    const before = known && !isDatedAhead(known, now) ? known : beginPeerSync(activity.epoch, now);
    const { keeper } = await readSnapshotPolicy(turn, activity);
    const notes = await readNotes(turn, activity);
    const board = await readOwnBoard(turn, () => digest(turn.doc));
    const standingOf = (note: Pick<PeerNote, 'device' | 'sv'>) =>
      followPeer(
        before.standings.find(({ device }) => device === note.device),
        note,
        board,
        now,
      );
    const peers = notes.map((note) => ({ note, standing: standingOf(note) }));
    const waiting = await readMissing(turn);
    const { more } = standingOf({ device: WAITING, sv: waiting.clocks });
    const inbox: PeerStanding = { device: WAITING, more };

    const isBelieved = ({ person }: PeerNote) => person === activity.person || person === keeper;
    const believed = peers.filter(({ note }) => isBelieved(note));
    const lags = believed.map(({ note, standing }) => lagBehind(standing, note, board, now));
    const isHeldUp = waiting.isCarried && isMissingHere(inbox, now);
    const lag = lags.find((reason) => reason !== null) ?? (isHeldUp ? 'dependencies' : null);
    const isSettled = now - before.caughtUpAt >= SETTLING_SECONDS;
    const reason = isSettled ? lag : null;

    const behind = peers.filter(({ note, standing }) => isMissingThere(standing, note));
    const isServed = ({ at }: PeerNote) => at - (before.snapshotAfter ?? Number.NEGATIVE_INFINITY) < SETTLING_SECONDS;
    // the keeper's other computers write snapshots themselves, without what they lack: after a day only one from here can help them
    const isStuck = ({ less }: PeerStanding) =>
      keeper === activity.person && less !== undefined && now - less.since >= DAY_SECONDS;
    const others = peers
      .filter(({ note, standing }) => (note.person === keeper ? isStuck(standing) : isMissingThere(standing, note)))
      .filter(({ note }) => !isServed(note));
    const standings = [...peers.map(({ standing }) => standing), inbox].filter(({ more, less }) => more || less);
    const memberBehind = [...new Set(others.map(({ note }) => note.person))].sort();
    const after: PeerSync = { ...before, standings, memberBehind };
    // compared as text: most of the time nothing has changed
    if (!known || JSON.stringify(after) !== JSON.stringify(known)) await writePeerSync(rows, activity.boardId, after);

    const keepers = peers.filter(({ note }) => note.person === keeper);
    const isBlank = turn.doc.getMap('records').size === 0;
    const isLasting = (standing: PeerStanding) => isSettled && isMissingHere(standing, now);
    // a newcomer for whom there was no snapshot does not wait before an empty board
    const ahead = keepers.filter(({ standing }) => isLasting(standing) || (isBlank && standing.more));
    const isLookDue = isSnapshotDue(before, now, {
      noteAt: Math.max(0, ...ahead.map(atOf)),
      editAt: isLasting(inbox) ? waiting.latestAt : 0,
    });

    const isUnread = [...peers.map(({ standing }) => standing), inbox].some((each) => isMissingHere(each, now));
    const isFullDue = isPast(before.fullAt, now) && isSettled;
    const lacked = behind.find(({ note }) => isBelieved(note));
    const latest = keepers.toSorted((a, b) => atOf(b) - atOf(a))[0];
    const isLacking = latest?.standing.less && now - latest.standing.less.since >= SETTLING_SECONDS;
    return {
      reason,
      step: reason ? stepFor(before, now) : isUnread && isFullDue ? 'refetch' : isLookDue ? 'look' : 'none',
      keeperLacks: isLacking ? latest.note : null,
      snapshotId: before.reloadedSnapshot,
      lacked: lacked && isPast(before.offeredAt, now) ? lacked.note.sv : null,
    };
  };
}

/** Whether the clock was ahead when that was written. Nothing would be done before the date has come. */
function isDatedAhead({ caughtUpAt, standings, ...sync }: PeerSync, now: number): boolean {
  const { fullAt, reloadAt, lookedAt, offeredAt, snapshotAfter } = sync;
  const since = standings.flatMap(({ more, less }) => [more?.since, less?.since]);
  const dates = [caughtUpAt, fullAt, reloadAt, lookedAt, offeredAt, snapshotAfter, ...since];
  return dates.some((date) => date !== undefined && isAhead(date, now));
}

const isPast = (at: number | undefined, now: number) => at === undefined || now - at >= DAY_SECONDS;

function stepFor({ fullAt, reloadAt }: PeerSync, now: number): PeerVerdict['step'] {
  if (isPast(fullAt, now)) return 'refetch';
  return isPast(reloadAt, now) ? 'reload' : 'w3';
}

const atOf = ({ note }: { readonly note: PeerNote }) => note.at;

type Signs = {
  /** When the keeper has said that their board has more, or 0. */
  readonly noteAt: number;
  /** When the latest edit came that builds on something missing, or 0. */
  readonly editAt: number;
};

/**
 * Whether to look in the newest snapshot for what is missing here. Some of it will never come, as when a member made an edit up: so each pause
 * is twice as long as the one before, until the keeper has been there again.
 */
function isSnapshotDue({ reloadAt = 0, lookedAt = 0 }: PeerSync, now: number, { noteAt, editAt }: Signs): boolean {
  const signAt = Math.max(noteAt, editAt);
  const latest = Math.max(reloadAt, lookedAt);
  return signAt > 0 && (noteAt > latest || now - latest >= Math.max(HOUR_SECONDS, latest - signAt));
}

/** Writing a large board out takes longer than all else here. */
function createDigest(): (doc: Y.Doc) => string {
  const known = new WeakMap<Y.Doc, { readonly state: string; readonly digest: string }>();
  return (doc) => {
    const state = canonicalStateVector(doc).join();
    const before = known.get(doc);
    if (before?.state === state) return before.digest;
    const digest = documentDigest(doc);
    known.set(doc, { state, digest });
    return digest;
  };
}

async function readOwnBoard({ rows, doc }: BoardTurn, digest: () => string): Promise<OwnBoard> {
  const all = Y.decodeStateVector(Y.encodeStateVector(doc));
  const shared = new Map(all);
  for (const { docSeq } of await rows.outbox.all()) {
    const edit = await rows.get('docUpdates', docSeq);
    if (edit?.origin !== 'local') continue;
    shared.set(edit.clientId, Math.min(edit.start, shared.get(edit.clientId) ?? 0));
  }
  return { all, shared, digest };
}

/** What the edits that wait here build on, and when the latest of them came. It is `isCarried` when devices wrote some of it that came along from the epoch before. */
async function readMissing({ rows, counters }: BoardTurn) {
  const clocks = new Map<number, number>();
  let latestMs = 0;
  if (!counters.missedClients?.length) return { clocks, latestAt: 0, isCarried: false };
  const wholes = (await rows.all('receiverWholes')).map((whole) => ({ ...whole, receivedAt: whole.firstReceivedAt }));
  for (const { missing = [], receivedAt } of [...(await rows.all('inbox')), ...wholes]) {
    for (const { client, clock } of missing) clocks.set(client, Math.max(clock + 1, clocks.get(client) ?? 0));
    if (missing.length > 0) latestMs = Math.max(latestMs, receivedAt);
  }
  const latestAt = Math.floor(latestMs / 1000);
  const view = (await rows.get('records', counters.currentEpoch))?.view;
  const carried = view?.priorClosings?.find(({ epoch }) => epoch === counters.currentEpoch - 1)?.keep ?? [];
  const writers = await Promise.all([...clocks.keys()].map((client) => rows.get('clients', client)));
  return {
    clocks,
    latestAt,
    isCarried: writers.some((writer) => writer && carried.includes(devicePrefix(writer.devicePrefix))),
  };
}

/** Null when nothing is known of this epoch. */
export async function readPeerSync(
  { device }: Pick<BoardRows, 'device'>,
  boardId: string,
  epoch: number,
): Promise<PeerSync | null> {
  const row = await device.get(idOf(boardId));
  return row && isOfEpoch(row, epoch) ? (row as unknown as PeerSync) : null;
}

const writePeerSync = ({ device }: Pick<BoardRows, 'device'>, boardId: string, sync: PeerSync): Promise<void> =>
  device.put({ ...(sync as unknown as Record<string, Plain>), id: idOf(boardId), boardId });

/** Needs the store `device`. */
export async function changePeerSync(
  { rows, counters: { boardId, currentEpoch } }: Pick<BoardTurn, 'rows' | 'counters'>,
  now: number,
  changes: Partial<PeerSync>,
): Promise<void> {
  const known = (await readPeerSync(rows, boardId, currentEpoch)) ?? beginPeerSync(currentEpoch, now);
  await writePeerSync(rows, boardId, { ...known, ...changes });
}

const beginPeerSync = (epoch: number, caughtUpAt: number): PeerSync => ({
  epoch,
  caughtUpAt,
  offers: [],
  memberBehind: [],
  standings: [],
});

const idOf = (boardId: string) => `peer-sync:${boardId}`;

const isOfEpoch = (row: DeviceRow, epoch: number) =>
  isRecord(row) && row.epoch === epoch && isWholeNumber(row.caughtUpAt) && Array.isArray(row.standings);
