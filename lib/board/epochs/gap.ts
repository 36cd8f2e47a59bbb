import { type Attempt, runAttempt } from '../../flow/attempt.ts';
import { nowSeconds } from '../../flow/clock.ts';
import { deriveEpoch } from '../../session/kit.ts';
import type { BoardTurn } from '../ports.ts';
import type { BoardAnchor } from '../record/anchor.ts';
import { endpointsAt, readCurrentRecord } from '../record/installed-record.ts';
import { verifyRecord } from '../record/verify-record.ts';
import { mergeHeldClosings } from '../repair/snapshot-policy.ts';
import { isRefusing } from '../send/relay-health.ts';
import type { ClosingCut, EpochRow, EpochTransitionRow, HeldRecord } from '../store/epoch-rows.ts';
import { type AdoptNeeds, CLOSING_RECORD_WAIT_SECONDS, findRecords } from './adopt.ts';
import { type FindRekey, type FollowNeeds, followRekey, held } from './follow.ts';
import {
  FREEZE_STORES,
  isOpened,
  judgeFirstRecords,
  type OpenedTransition,
  readOwners,
  whyNotEntered,
} from './freeze.ts';
import { type HeldBoard, readHeldBoard } from './held-board.ts';
import { installEpoch } from './install-epoch.ts';
import { readJournal } from './journal.ts';
import { chooseRekeyWinner, openRekeyEnvelope } from './winner.ts';

export type GapResult =
  /** The way goes from epoch to epoch. */
  | { readonly status: 'none' }
  /** The board goes on in that epoch. What is on it comes with a snapshot. */
  | { readonly status: 'skipped'; readonly epoch: number }
  /** One of the keys on the way is not for this device. */
  | { readonly status: 'not-opened'; readonly epoch: number; readonly outcome: EpochTransitionRow['outcome'] }
  | { readonly status: 'waiting-record'; readonly since: number }
  | { readonly status: 'held'; readonly reason: string };

/** The most epochs that can be followed without their records. */
const MAX_GAP_AHEAD = 8;
const MOST_CHECKS = 8;
/** A record counts as lost when it was missing twice, at least so far apart, and just now. */
const CHECKS_APART_SECONDS = 3600;

/** Followed epochs from the present one on, the next one first. */
type Chain = readonly [OpenedTransition, ...OpenedTransition[]];

/**
 * Enters the newest epoch whose record is there. For a device that has a key for which the first record never came, while the keeper has
 * gone on. A snapshot brings the edits that it has missed.
 */
export const enterBoardAcrossGap = async (needs: AdoptNeeds): Promise<GapResult> =>
  (await runAttempt(needs.person, (attempt) => enter(attempt, needs))) ?? { status: 'none' };

async function enter(attempt: Attempt, needs: AdoptNeeds): Promise<GapResult> {
  const { session, relays, keys, clock, epochs, feed } = needs;
  const found = await attempt.step(() => readGap(needs));
  if (!found) return { status: 'none' };
  const followed = await followAheadOfEpoch(attempt, needs);
  if (followed) return followed;
  const gap = await attempt.step(() => readGap(needs));
  if (!gap) return { status: 'none' };
  const { chain, required } = gap;
  const [first, ...later] = chain;
  const waiting = { status: 'waiting-record', since: first.observedAt } as const;
  if (later.length === 0) return waiting;

  const records = new Map<number, readonly HeldRecord[]>();
  let answered: readonly string[] = required;
  for (const { epoch, secret } of chain) {
    const next = deriveEpoch({ epoch, secret });
    keys.learn(next);
    const read = await findRecords(attempt, relays, session.boardId, next);
    records.set(epoch, read.records);
    answered = answered.filter((relay) => read.eosed.includes(relay));
  }
  if (required.length === 0 || answered.length < required.length) return held('incomplete-query');

  const result = await attempt.step(() =>
    session.turn(FREEZE_STORES, async (turn): Promise<GapResult> => {
      const board = await readHeldBoard(turn, session, needs.person.pubkey);
      const now = board && (await readChain(turn, board));
      const isSame = now?.length === chain.length && now.every(({ winner }, at) => winner.id === chain[at]?.winner.id);
      if (!board || !isSame) return { status: 'none' };
      const at = nowSeconds(clock);
      if (isRecordOf(board, first, records.get(first.epoch) ?? [], at)) return { status: 'none' };
      if (!(await recordGapCheck(turn, first, { at, relays: answered }))) return waiting;
      for (const row of later.toReversed()) {
        const entered = await enterAcrossGap(turn, board, { chain, row, records, nowMs: clock.nowMs() });
        if (entered) return entered;
      }
      return waiting;
    }),
  );
  if (result.status !== 'skipped') return result;
  await attempt.step(() => epochs.catchUp(attempt.signal));
  await attempt.step(() => feed.catchUp({ signal: attempt.signal }));
  return result;
}

/** Null unless the next epoch's first record is overdue. `required`: relays that may have it. */
const readGap = ({ session, person, clock }: AdoptNeeds) =>
  session.turn(FREEZE_STORES, async (turn) => {
    const board = await readHeldBoard(turn, session, person.pubkey);
    const chain = board?.board.joinPhase ? await readChain(turn, board) : null;
    if (!board || !chain || nowSeconds(clock) - chain[0].observedAt <= CLOSING_RECORD_WAIT_SECONDS) return null;
    const { rows } = turn;
    const epoch = board.epochs.at(-1) as EpochRow;
    const records = await rows.get('records', epoch.epoch);
    const current = records && readCurrentRecord(records, epoch);
    if (!current) throw new Error('Current board record is unavailable');
    const refusing = new Set((await rows.all('relays')).filter(isRefusing).map(({ relay }) => relay));
    const required = endpointsAt(current.body, 'relays', nowSeconds(clock)).filter((relay) => !refusing.has(relay));
    return { chain, required };
  });

async function readChain({ rows }: BoardTurn, { epochs, source }: HeldBoard): Promise<Chain | null> {
  let parent = (epochs.at(-1) as EpochRow).keys;
  const chain: OpenedTransition[] = [];
  for (let ahead = 1; ahead <= MAX_GAP_AHEAD; ahead++) {
    const row = await rows.get('epochTransitions', parent.epoch + 1);
    if (!isOpened(row) || row.replaced || !openRekeyEnvelope(row.winner, source, parent)) break;
    chain.push(row);
    parent = deriveEpoch({ epoch: row.epoch, secret: row.secret });
  }
  const [first, ...others] = chain;
  return first ? [first, ...others] : null;
}

/** Null when all keys that there are lead on. */
async function followAheadOfEpoch(attempt: Attempt, needs: FollowNeeds): Promise<GapResult | null> {
  for (let ahead = 1; ahead < MAX_GAP_AHEAD; ahead++) {
    const next = await attempt.step(() => followRekey(needs, findAhead));
    if (next.status === 'held') return next;
    if (next.status === 'current') return null;
    if (next.outcome !== 'opened') return { status: 'not-opened', epoch: next.epoch, outcome: next.outcome };
  }
  return null;
}

const findAhead: FindRekey = async (turn, board) => {
  const last = (await readChain(turn, board))?.at(-1);
  if (!last || last.epoch >= board.anchor.currentEpoch + MAX_GAP_AHEAD) return { status: 'current' };
  const { boardId, epoch, secret } = last;
  const parent: EpochRow = {
    boardId,
    epoch,
    keys: deriveEpoch({ epoch, secret }),
    generation: board.anchor.generation,
  };
  const candidates = (await readJournal(turn, board.owner))?.rekeys ?? [];
  const choice = chooseRekeyWinner({ candidates, source: board.source, parent: parent.keys });
  if (choice.status === 'unreadable-lower') return held(choice.status);
  if (choice.status !== 'winner') return { status: 'current' };
  const known = await turn.rows.get('epochTransitions', epoch + 1);
  // that epoch was opened with a key that has been beaten
  if (known && !openRekeyEnvelope(known.winner, board.source, parent.keys)) {
    await turn.rows.delete('epochTransitions', epoch + 1);
  }
  return { event: choice.event, parent };
};

function isRecordOf(
  { anchor }: HeldBoard,
  { epoch, secret, winner, rekeyCreatedAt }: OpenedTransition,
  found: readonly HeldRecord[],
  now: number,
): boolean {
  const next = { keys: deriveEpoch({ epoch, secret }), winnerId: winner.id, rekeyCreatedAt };
  const alone: BoardAnchor = { ...anchor, firstHeldEpoch: epoch, currentEpoch: epoch, epochs: [next] };
  return found.some((record) => {
    const judged = verifyRecord(record, { anchor: alone, carried: new Map(), now });
    return judged.ok || judged.reason.startsWith('carried-');
  });
}

/** Notes that these relays don't have it. Says whether that is certain by now. */
async function recordGapCheck(
  { rows, save }: BoardTurn,
  row: OpenedTransition,
  check: { readonly at: number; readonly relays: readonly string[] },
): Promise<boolean> {
  const { gapChecks: before = [], observedAt } = row;
  const [first, ...others] = [...before, check];
  const gapChecks =
    first && before.length >= MOST_CHECKS ? [first, ...others.slice(1 - MOST_CHECKS)] : [...before, check];
  await rows.put('epochTransitions', { ...row, gapChecks });
  save({});
  const isWhole = (each: typeof check) => check.relays.every((relay) => each.relays.includes(relay));
  const counting = gapChecks.filter((each) => each.at > observedAt + CLOSING_RECORD_WAIT_SECONDS && isWhole(each));
  const earliest = Math.min(...counting.filter(({ at }) => at <= check.at).map(({ at }) => at));
  return check.at - earliest >= CHECKS_APART_SECONDS;
}

type Crossing = {
  readonly chain: Chain;
  /** Where to. */
  readonly row: OpenedTransition;
  readonly records: ReadonlyMap<number, readonly HeldRecord[]>;
  readonly nowMs: number;
};

/** Null when no relay has the epoch's first record. */
async function enterAcrossGap(
  turn: BoardTurn,
  board: HeldBoard,
  { chain, row, records, nowMs }: Crossing,
): Promise<GapResult | null> {
  const { rows } = turn;
  const { epoch, winner, rekeyCreatedAt } = row;
  const now = Math.floor(nowMs / 1000);
  const owners = await readOwners(rows, board.owner, rekeyCreatedAt);
  const judge = ({ epoch: of, secret, winner: opened, rekeyCreatedAt: date }: OpenedTransition) => {
    const held = { keys: deriveEpoch({ epoch: of, secret }), winnerId: opened.id, rekeyCreatedAt: date };
    const anchor: BoardAnchor = { ...board.anchor, firstHeldEpoch: of, currentEpoch: of, epochs: [held] };
    return judgeFirstRecords(rows, records.get(of) ?? [], { anchor, carried: new Map([[of, owners]]), now });
  };
  const judged = await judge(row);
  if ('status' in judged) return judged.status === 'refused' ? held(judged.reason) : null;
  const problem = whyNotEntered(judged, epoch, board.owner.person);
  if (problem) return held(problem);

  const cuts = new Map<number, ClosingCut>();
  const skipped = chain.filter((each) => each.epoch < epoch);
  for (const each of [row, ...skipped.slice(1)]) {
    const own = each === row ? judged : await judge(each);
    const cut = 'status' in own ? undefined : own.epochs[0]?.view.priorClosings?.[0];
    // without a cut, it is unknown how far the edits of the members count who went then
    if (!cut && each.removed.length > 0) return held('cut-missing');
    if (cut) cuts.set(cut.epoch, cut);
  }
  for (const cut of mergeHeldClosings(await rows.all('records'))) if (!cuts.has(cut.epoch)) cuts.set(cut.epoch, cut);

  await installEpoch(turn, {
    epoch,
    keys: deriveEpoch({ epoch, secret: row.secret }),
    secret: row.secret,
    winner: { id: winner.id, createdAt: rekeyCreatedAt },
    records: judged,
    owners,
    entry: 'skipped',
    drop: 'older epochs',
    nowMs,
  });
  for (const { secret: _secret, ...each } of skipped) await rows.put('epochTransitions', each);
  const { secret: _secret, ...entered } = row;
  await rows.put('epochTransitions', {
    ...entered,
    phase: 'frozen',
    attribution: [...owners.owners],
    cut: { recordId: judged.epochs[0]?.closingId ?? '', status: 'skipped' },
    gap: { skipped: skipped.map((each) => each.epoch), cuts: [...cuts.values()].sort((a, b) => b.epoch - a.epoch) },
  });
  return { status: 'skipped', epoch };
}
