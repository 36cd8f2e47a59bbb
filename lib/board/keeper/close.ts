import { wipe } from '../../crypto/bytes.ts';
import { type Attempt, runAttempt } from '../../flow/attempt.ts';
import { nowSeconds } from '../../flow/clock.ts';
import type { NostrEvent } from '../../nostr/event.ts';
import { createSlices } from '../../nostr/slices.ts';
import { generateEpochSecret, isRekeyCandidate, KINDS } from '../../session/kit.ts';
import { isAhead } from '../encoding/clock-skew.ts';
import { endBoardMembership } from '../epochs/ending.ts';
import { followBoardEpoch } from '../epochs/follow.ts';
import { forgetRekey, JOURNAL_STORES, noteObservations, readJournal } from '../epochs/journal.ts';
import { isRekeyWithin } from '../epochs/open-rekey.ts';
import type { BoardRelays, BoardSession, BoardTurn } from '../ports.ts';
import type { BoardFeed } from '../receive/feed-types.ts';
import type { RelayPace } from '../relays/budget.ts';
import { deliver, type ParcelOwner } from '../relays/deliver.ts';
import { type Deliveries, deliveryOf, NOTHING_SENT, noteAnswer, noteSending, waitFor } from '../relays/deliveries.ts';
import { relaysOf } from '../send/relay-health.ts';
import { WriterFenceError } from '../session/errors.ts';
import {
  ensureCurrentCertificate,
  ensureSenderInstallation,
  isPersonsBoard,
  signedAt,
} from '../session/installation.ts';
import type { BoardRows } from '../store/rows.ts';
import type { EndedBoard } from '../view.ts';
import { findUnreadableRival } from './evidence.ts';
import { createKeeperTurns, type KeeperTurn, type KeeperTurnNeeds } from './keeper-turn.ts';
import { judgeOwnRekey } from './race.ts';
import { sealBoardRekey } from './seal-rekey.ts';

export type CloseNeeds = KeeperTurnNeeds & {
  readonly relays: Pick<BoardRelays, 'publish' | 'stored'>;
  readonly feed: Pick<BoardFeed, 'catchUp' | 'isCaughtUp'>;
  readonly pace: RelayPace;
  readonly isOnline: () => boolean;
  /** Sends what waits. */
  flush(): Promise<void>;
};

export type CloseResult =
  /** The keeper has not asked to close the board. */
  | { readonly status: 'none' }
  /** They have, and have changed its key on another device since. It stays open until they ask again. */
  | { readonly status: 'called-off' }
  | { readonly status: 'waiting'; readonly reason: CloseWait }
  /** `ended` says how many changes of this device reached no relay. */
  | { readonly status: 'ended'; readonly ended: EndedBoard };

/** "changes": some have not been sent yet. "lower-winner": the board has another key, and this device has to go on to that first. */
export type CloseWait = 'offline' | 'relay' | 'changes' | 'lower-winner';

/** The rekey that ends the board, on its way to the relays. */
type Closure = {
  readonly epoch: number;
  readonly person: string;
  readonly event: NostrEvent;
  readonly relays: readonly string[];
  readonly sent: Deliveries;
};

const KEY = 'rekey';

const rowId = (boardId: string) => `keeper:close:${boardId}`;

/**
 * Ends the board for all members. From the first moment on this device can no longer write on it, and whatever ends this run, the next one
 * goes on with it.
 */
export async function closeBoard(
  needs: CloseNeeds,
  { discardUnsent = false }: { readonly discardUnsent?: boolean } = {},
): Promise<CloseResult> {
  await requestCloseBoard(needs, discardUnsent);
  return resumeCloseBoard(needs);
}

export const resumeCloseBoard = async (needs: CloseNeeds): Promise<CloseResult> =>
  (await runAttempt(needs.person, (attempt) => resume(attempt, needs))) ?? { status: 'none' };

/** Writes down that the keeper wants it. */
export const requestCloseBoard = ({ session, person, clock }: CloseNeeds, discardUnsent: boolean): Promise<void> =>
  session.turn(['boards', 'epochs'], async ({ rows, counters, save }) => {
    const { closeRequested: known, keeperRekeyHold, epochEntry, repairPending, writerHold } = counters;
    const board = await rows.get('boards');
    if (!board || board.localOnly || board.creationPhase !== 'ready') {
      throw new Error('Share this board before closing it');
    }
    if (!isPersonsBoard(board, person.pubkey, session.device)) throw new WriterFenceError();
    const isBusy = keeperRekeyHold || epochEntry || repairPending || writerHold;
    if (!known && isBusy) throw new Error('Finish the pending board change before closing this board');
    const { rekeyCreatedAt: openedAt = 0 } = (await rows.get('epochs', counters.currentEpoch)) ?? {};
    // a key of which this device knows came before the wish, whatever the clock that dated it
    const at = known?.at ?? Math.max(nowSeconds(clock), openedAt);
    const closeRequested = { person: person.pubkey, at, discardUnsent: discardUnsent || known?.discardUnsent === true };
    save({ closeRequested });
  });

/** The keeper has read that the board stays open. */
export const forgetCalledOff = ({ turn, boardId }: BoardSession): Promise<void> =>
  turn(['device'], async ({ rows, counters }) => {
    if (!counters.closingBoard) await rows.device.delete(rowId(boardId));
  });

async function resume(attempt: Attempt, needs: CloseNeeds): Promise<CloseResult> {
  const { session, person, isOnline } = needs;
  const wish = await attempt.step(() =>
    session.turn(['device', 'epochs'], (turn) => readWish(turn, session.boardId, person.pubkey)),
  );
  if ('status' in wish) return wish;
  if (!isOnline()) return waiting('offline');
  if (wish.closure) return publish(attempt, needs, wish.closure);
  const staged = await stage(attempt, needs);
  return 'status' in staged ? staged : publish(attempt, needs, staged);
}

/**
 * Reads whether the keeper still wants to close the board. A keeper who changes its key goes on using it, so a key that is younger than the
 * wish ends that: a closed board can never be opened again.
 */
async function readWish(
  { rows, counters, save }: BoardTurn,
  boardId: string,
  person: string,
): Promise<{ readonly closure: Closure | null } | Extract<CloseResult, { status: 'none' | 'called-off' }>> {
  const { closeRequested, closingBoard, currentEpoch } = counters;
  if (closeRequested?.person !== person) {
    return { status: (await rows.device.get(rowId(boardId)))?.calledOff === true ? 'called-off' : 'none' };
  }
  const openedAt = (await rows.get('epochs', currentEpoch))?.rekeyCreatedAt ?? 0;
  if (openedAt > closeRequested.at) {
    await rows.device.put({ id: rowId(boardId), calledOff: true });
    save({ closeRequested: null, closingBoard: null });
    return { status: 'called-off' };
  }
  const closure = closingBoard ? await readClosure(rows, boardId) : null;
  if (!closure || closure.epoch === currentEpoch) return { closure };
  await rows.device.delete(rowId(boardId));
  save({ closingBoard: null });
  return { closure: null };
}

/** Makes the last rekey, once all that was written here is out. */
async function stage(attempt: Attempt, needs: CloseNeeds): Promise<Closure | CloseResult> {
  const { session, person, clock, epochs, feed, flush } = needs;
  const turn = createKeeperTurns(needs);
  const others = await followOthers(attempt, needs);
  if (others) return others;

  const hasUnsent = () =>
    attempt.step(() =>
      session.turn(['outbox'], async ({ rows, counters }) => {
        const isAsked = !counters.closeRequested?.discardUnsent;
        return isAsked && (await rows.outbox.all()).length > 0;
      }),
    );
  if (await hasUnsent()) await attempt.step(flush);
  if (await hasUnsent()) return waiting('changes');

  await attempt.step(() => ensureSenderInstallation(session, person.pubkey));
  const sender = { person: person.pubkey, now: nowSeconds(clock), epochs };
  await attempt.step(() => ensureCurrentCertificate(session, sender));
  await attempt.step(() => feed.catchUp({ signal: attempt.signal }));
  const begun = await attempt.step(() =>
    turn(async (step) => {
      const counting = (await relaysOf(step)).filter((row) => row.counting).map(({ relay }) => relay);
      const isHeard = (relay: string) => feed.isCaughtUp(relay) && epochs.isCaughtUp(relay);
      if (counting.length === 0 || !counting.every(isHeard)) return null;
      const at = Math.max(step.now, signedAt(step.counters, step.now));
      if (isAhead(at, step.now)) throw new Error('Clock is ahead; cannot close this board');
      return { at, rivalId: await findUnreadableRival(step), activity: step.activity, keeper: step.keeper };
    }),
  );
  if (!begun) return waiting('relay');

  const { at, rivalId, activity, keeper } = begun;
  const { roomId, epoch, epochKeys, relays } = activity;
  const secret = generateEpochSecret();
  const { authoritySecretKey } = keeper;
  const sealed = { roomId, authoritySecretKey, current: epochKeys, secret, recipients: [], removed: [], at, rivalId };
  try {
    const event = await sealBoardRekey(attempt, { ...sealed, closed: true }, createSlices(clock));
    const closure: Closure = { epoch, person: person.pubkey, event, relays, sent: NOTHING_SENT };
    await attempt.step(() => turn((step) => keep(step, closure, rivalId)));
    return closure;
  } finally {
    for (const each of [secret, authoritySecretKey, keeper.epochZeroSecret]) wipe(each);
  }
}

async function keep(step: KeeperTurn, closure: Closure, rivalId: string | undefined): Promise<void> {
  const { rows, counters, activity, save } = step;
  const { closeRequested, keeperRekeyHold, lastSignedAt = 0 } = counters;
  const isSame = activity.epoch === closure.epoch && (await findUnreadableRival(step)) === rivalId;
  if (!isSame || !closeRequested || keeperRekeyHold) throw new WriterFenceError();
  const hasUnsent = !closeRequested.discardUnsent && (await rows.outbox.all()).length > 0;
  if (hasUnsent) throw new Error('Send changes before closing this board');
  await writeClosure(rows, activity.boardId, closure);
  save({ closingBoard: closure.event.id, lastSignedAt: Math.max(closure.event.created_at, lastSignedAt) });
}

async function publish(attempt: Attempt, needs: CloseNeeds, closure: Closure): Promise<CloseResult> {
  const { session, clock, pace, relays } = needs;
  const { sent, epoch } = closure;
  const before = await askRelays(attempt, needs, closure);
  if (!before.isWhole) return waiting('relay');
  if (!before.isShown && !(await attempt.step(() => isLeading(needs, closure, before)))) return waiting('lower-winner');

  const parcel = { key: KEY, returnedBy: deliveryOf(sent, KEY).returnedBy };
  const sending = { relays, clock, pace, signal: attempt.signal };
  await attempt.step(deliver([parcel], closure.relays, ownerOf(needs, closure), sending));

  // as long as no relay can have the closing event, the board goes on for all others
  const { isShown, isWhole, rekeys } = await askRelays(attempt, needs, closure);
  if (!isShown || !isWhole) return waiting('relay');
  await attempt.step(() =>
    session.turn(JOURNAL_STORES, (turn) => noteObservations(turn, ownerIn(needs), { rekeys, records: [] })),
  );

  // from here on the keeper's device follows the rekey as all others do
  const followed = await followBoardEpoch(needs);
  if (followed.status !== 'followed') return waiting('lower-winner');
  if (followed.outcome !== 'closed') await attempt.step(() => retire(needs, closure));
  const ended = await attempt.step(() => endBoardMembership(needs, epoch + 1));
  return ended ? { status: 'ended', ended } : waiting('lower-winner');
}

type Asked = {
  /** All keys of the board that its relays hold. */
  readonly rekeys: readonly NostrEvent[];
  /** Whether any relay has the closing event. */
  readonly isShown: boolean;
  /** Whether each relay that counts has answered. */
  readonly isWhole: boolean;
};

async function askRelays(attempt: Attempt, needs: CloseNeeds, closure: Closure): Promise<Asked> {
  const source = sourceOf(closure);
  const found = new Map<string, NostrEvent>();
  const filter = { kinds: [KINDS.ROOM_REKEY], authors: [source.authority], '#d': [source.roomId] };
  const take = (each: NostrEvent) => {
    if (isRekeyCandidate(each, source) && isRekeyWithin(each)) found.set(each.id, each);
  };
  const { eosed } = await attempt.step(needs.relays.stored([filter], take, attempt.signal));
  const isShown = found.has(closure.event.id);
  const isWhole = await hasHeardAll(attempt, needs, closure, { eosed, isShown });
  return { rekeys: [...found.values()], isShown, isWhole };
}

/**
 * Whether a closing event that no relay shows may go out. All others may have followed any other key by now, and would stand still for good
 * if this one came with a lower id.
 */
const isLeading = (needs: CloseNeeds, closure: Closure, { rekeys }: Asked): Promise<boolean> =>
  needs.session.turn([...JOURNAL_STORES, 'device'], async (turn) => {
    const { rows, save } = turn;
    const owner = ownerIn(needs);
    const { event: own, epoch } = closure;
    const parent = (await rows.get('epochs', epoch))?.keys;
    if (!parent) throw new WriterFenceError();
    const heard = (await readJournal(turn, owner))?.rekeys ?? [];
    const candidates = [...rekeys, ...heard];
    const race = judgeOwnRekey({ own, candidates, isShown: false, source: sourceOf(closure), parent });
    if (race.status === 'leads') return true;
    await rows.device.delete(rowId(owner.boardId));
    await forgetRekey(turn, owner, own.id);
    await noteObservations(turn, owner, { rekeys: candidates.filter(({ id }) => id !== own.id), records: [] });
    save({ closingBoard: null });
    return false;
  });

const sourceOf = ({ event }: Closure) => ({ authority: event.pubkey, roomId: event.tags[0]?.[1] ?? '' });

const ownerIn = ({ session: { boardId, device }, person }: CloseNeeds) => ({ boardId, person: person.pubkey, device });

/**
 * Follows what another device of the keeper has done: it may have changed the key or closed the board already. Null when there is nothing
 * to follow.
 */
async function followOthers(attempt: Attempt, needs: CloseNeeds): Promise<CloseResult | null> {
  const followed = await followBoardEpoch(needs);
  if (followed.status === 'current') return null;
  if (followed.status === 'held') return followed.reason === 'unreadable-lower' ? null : waiting('lower-winner');
  const ended = await attempt.step(() => endBoardMembership(needs, followed.epoch));
  return ended ? { status: 'ended', ended } : waiting('lower-winner');
}

/** Each relay that counts has said which rekeys it holds. When none counts, only the closing event itself says enough. */
const hasHeardAll = (
  attempt: Attempt,
  { session }: CloseNeeds,
  { relays }: Closure,
  { eosed, isShown }: { readonly eosed: readonly string[]; readonly isShown: boolean },
): Promise<boolean> =>
  attempt.step(() =>
    session.turn(['relays'], async ({ rows }) => {
      const standing = await rows.all('relays');
      const counting = standing.filter((row) => row.counting && relays.includes(row.relay));
      return (counting.length > 0 || isShown) && counting.every(({ relay }) => eosed.includes(relay));
    }),
  );

/** Takes back what another rekey has beaten. The wish to close the board stays. */
const retire = ({ session }: CloseNeeds, { epoch, event }: Closure): Promise<void> =>
  session.turn(['device', 'epochTransitions'], async ({ rows, save }) => {
    const winner = await rows.get('epochTransitions', epoch + 1);
    if (!winner || winner.winner.id >= event.id) throw new WriterFenceError();
    await rows.put('epochTransitions', { ...winner, closureLoser: event.id });
    await rows.device.delete(rowId(session.boardId));
    save({ closingBoard: null });
  });

function ownerOf({ session, clock }: CloseNeeds, { event }: Closure): ParcelOwner {
  const { boardId, turn } = session;
  const note = <T>(work: (rows: BoardRows, closure: Closure) => Promise<T>) =>
    turn(['device'], async ({ rows }) => {
      const closure = await readClosure(rows, boardId);
      if (closure?.event.id !== event.id) throw new Error('Closure disappeared before dispatch');
      return work(rows, closure);
    });
  return {
    authorise: (_key, relay) =>
      note(async (rows, closure) => {
        const wait = waitFor(closure.sent, relay, clock.nowMs());
        if (wait > 0) return { wait };
        await writeClosure(rows, boardId, { ...closure, sent: noteSending(closure.sent, KEY, relay) });
        return { event };
      }),
    record: (_key, relay, answer) =>
      note((rows, closure) => {
        const sent = noteAnswer(closure.sent, KEY, relay, answer, clock.nowMs());
        return writeClosure(rows, boardId, { ...closure, sent });
      }),
  };
}

async function readClosure({ device }: BoardRows, boardId: string): Promise<Closure | null> {
  const row = await device.get(rowId(boardId));
  return (row?.closure as Closure | undefined) ?? null;
}

const writeClosure = ({ device }: BoardRows, boardId: string, closure: Closure): Promise<void> =>
  device.put({ id: rowId(boardId), closure });

const waiting = (reason: CloseWait) => ({ status: 'waiting', reason }) as const;
