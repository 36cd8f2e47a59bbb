import { wipe } from '../../crypto/bytes.ts';
import { type Attempt, runAttempt } from '../../flow/attempt.ts';
import { type Clock, nowSeconds } from '../../flow/clock.ts';
import type { NostrEvent } from '../../nostr/event.ts';
import { isAhead } from '../encoding/clock-skew.ts';
import type { BoardPerson, BoardSession, BoardTurn, EpochWatch } from '../ports.ts';
import { deviceKey } from '../session/installation.ts';
import type { EpochRow, EpochTransitionRow } from '../store/epoch-rows.ts';
import { HELD_STORES, type HeldBoard, readHeldBoard } from './held-board.ts';
import { readJournal } from './journal.ts';
import { openBoardRekey } from './open-rekey.ts';
import { chooseRekeyWinner, rekeyEpoch } from './winner.ts';

export type FollowNeeds = {
  readonly session: BoardSession;
  readonly person: BoardPerson;
  readonly clock: Clock;
  readonly epochs: Pick<EpochWatch, 'catchUp'>;
  /** A signer may ask the person each time. */
  readonly mayAskSigner?: () => boolean;
};

export type FollowResult =
  /** There is no newer key. */
  | { readonly status: 'current' }
  | { readonly status: 'followed'; readonly epoch: number; readonly outcome: EpochTransitionRow['outcome'] }
  | { readonly status: 'held'; readonly reason: FollowHold };

export type FollowHold =
  /** This device changes the key itself. */
  | 'own-intent'
  | 'unreadable-lower'
  | 'later-only'
  | 'future-rekey'
  | 'lower-candidate'
  | 'fork-at-checkpoint'
  /** Another key has won in an epoch that this device has left already. */
  | 'deep-loss'
  | 'signer';

/** A rekey that this device is to follow. */
export type FoundRekey = {
  readonly held: HeldBoard;
  readonly event: NostrEvent;
  /** The epoch that it ends. */
  readonly parent: EpochRow;
  readonly deviceSecretKey: Uint8Array;
  /** The one that this device has followed before, in its place. */
  readonly replaced?: string;
};

export type FindRekey = (
  turn: BoardTurn,
  held: HeldBoard,
) => Promise<Omit<FoundRekey, 'held' | 'deviceSecretKey'> | FollowResult>;

const MOST_PASSES = 3;

/**
 * Finds out what the next key of the board means for this device, and stores that. It does not wait for relays that are away: when they
 * know of another key that wins, that one takes the place of this one.
 */
export const followBoardEpoch = (needs: FollowNeeds): Promise<FollowResult> => followRekey(needs, findNextRekey);

/** Follows any rekey that `find` gives, as `followBoardEpoch` does with the next one. */
export const followRekey = async (needs: FollowNeeds, find: FindRekey): Promise<FollowResult> =>
  (await runAttempt(needs.person, (attempt) => follow(attempt, needs, find))) ?? held('signer');

async function follow(attempt: Attempt, needs: FollowNeeds, find: FindRekey): Promise<FollowResult> {
  const { session, person, clock, epochs } = needs;
  await attempt.step(() => epochs.catchUp(attempt.signal));
  for (let pass = 0; pass < MOST_PASSES; pass++) {
    const found = await attempt.step(() =>
      session.turn(HELD_STORES, async (turn): Promise<FoundRekey | FollowResult> => {
        const board = await readHeldBoard(turn, session, person.pubkey);
        if (!board) return { status: 'current' };
        const next = await find(turn, board);
        if ('status' in next) return next;
        const { epoch } = next.parent;
        const known = await turn.rows.get('epochTransitions', epoch + 1);
        const isKnown = known && known.winner.id <= next.event.id && !(next.replaced && known.phase !== 'followed');
        if (isKnown) return { status: 'followed', epoch: epoch + 1, outcome: known.outcome };
        if (isAhead(next.event.created_at, nowSeconds(clock))) return held('future-rekey');
        const { secretKey: deviceSecretKey } = await deviceKey(turn.rows);
        return { ...next, held: board, deviceSecretKey };
      }),
    );
    if ('status' in found) return found;
    const row = await openFollowed(attempt, needs, found);
    if (!row) return held('signer');
    const isKept = await attempt.step(() =>
      session.turn(HELD_STORES, (turn) => recordEpochTransition(turn, found, row)),
    );
    if (row.secret) wipe(row.secret);
    if (isKept) return { status: 'followed', epoch: row.epoch, outcome: row.outcome };
  }
  return held('lower-candidate');
}

async function findNextRekey({ rows, counters }: BoardTurn, board: HeldBoard): ReturnType<FindRekey> {
  const { source, owner, epochs } = board;
  const parent = epochs.at(-1) as EpochRow;
  const { keeperRekeyHold: own } = counters;
  if (own?.intentId && own.epoch === parent.epoch + 1) return held('own-intent');
  const journal = await readJournal({ rows, counters } as BoardTurn, owner);
  const choice = chooseRekeyWinner({ candidates: journal?.rekeys ?? [], source, parent: parent.keys });
  if (choice.status === 'winner') return { event: choice.event, parent };
  return choice.status === 'none' ? { status: 'current' } : held(choice.status);
}

/** Null when that takes the signer, which may not be asked now. */
async function openFollowed(
  attempt: Attempt,
  { session, person, clock, mayAskSigner }: FollowNeeds,
  { held: board, event, parent, deviceSecretKey, replaced }: FoundRekey,
): Promise<EpochTransitionRow | null> {
  const { boardId, device } = session;
  const observedAt = nowSeconds(clock);
  try {
    const opened = await attempt.step(
      openBoardRekey({
        event,
        boardId,
        source: board.source,
        parent: parent.keys,
        heldEpochs: board.epochs.filter(({ epoch }) => epoch <= parent.epoch).map(({ keys }) => keys),
        deviceSecretKey,
        person,
        now: observedAt,
        ...(mayAskSigner && { mayAskSigner }),
      }),
    );
    return {
      boardId,
      epoch: parent.epoch + 1,
      fromEpoch: parent.epoch,
      person: person.pubkey,
      device,
      winner: event,
      rekeyCreatedAt: event.created_at,
      removed: opened.notice.removed,
      observedAt,
      phase: 'followed',
      ...(replaced && { replaced: [replaced] }),
      ...(opened.status === 'opened'
        ? { outcome: opened.status, via: opened.via, secret: opened.secret }
        : { outcome: opened.status === 'missing-copy' ? 'left-out' : opened.status }),
    };
  } catch (error) {
    if ((error as Partial<Error> | null)?.name === 'RekeySignerNotAllowedError') return null;
    throw error;
  } finally {
    wipe(deviceSecretKey);
  }
}

/** False when the board has gone on meanwhile, or when a lower one has come. */
async function recordEpochTransition(turn: BoardTurn, found: FoundRekey, row: EpochTransitionRow): Promise<boolean> {
  const { rows, counters, save } = turn;
  const { owner, anchor } = found.held;
  const journal = await readJournal(turn, owner);
  const isBeaten = journal?.rekeys.some((event) => rekeyEpoch(event) === row.epoch && event.id < row.winner.id);
  if (!journal || isBeaten || counters.receiverGeneration !== anchor.generation) return false;
  await rows.put('epochTransitions', row);
  save({});
  return true;
}

export const held = <Reason extends string>(reason: Reason) => ({ status: 'held', reason }) as const;
