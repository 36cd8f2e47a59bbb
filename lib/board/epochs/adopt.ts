import { wipe } from '../../crypto/bytes.ts';
import { type Attempt, runAttempt } from '../../flow/attempt.ts';
import { deriveEpoch, type EpochKey } from '../../session/kit.ts';
import { BOARD_RECORD_KIND } from '../encoding/kinds.ts';
import { boardScope } from '../encoding/scope.ts';
import type { BoardRelays, BoardTurn } from '../ports.ts';
import type { KnownKeys } from '../relays/known-board.ts';
import type { EpochTransitionRow, HeldRecord } from '../store/epoch-rows.ts';
import { type EntryNeeds, type EntryResult, finishEntry } from './finish-entry.ts';
import {
  FREEZE_STORES,
  type FreezeResult,
  freezeBoardEpoch,
  type GiveUpBeaten,
  isOpened,
  type OpenedTransition,
} from './freeze.ts';
import { type HeldBoard, readHeldBoard } from './held-board.ts';

export type AdoptNeeds = EntryNeeds & {
  readonly relays: Pick<BoardRelays, 'stored'>;
  readonly keys: Pick<KnownKeys, 'learn'>;
  readonly giveUpBeaten: GiveUpBeaten;
};

export type AdoptResult =
  | EntryResult
  /** The keeper's device has sent the key, and not yet what belongs to it. `isLong`: others would have found it by now. */
  | { readonly status: 'waiting-record'; readonly since: number; readonly isLong: boolean }
  /** The next key is not for this device. */
  | { readonly status: 'not-opened'; readonly epoch: number; readonly outcome: EpochTransitionRow['outcome'] }
  | { readonly status: 'held'; readonly reason: string };

/** For so long the first record of an epoch may be on its way. */
export const CLOSING_RECORD_WAIT_SECONDS = 6 * 60 * 60;

/**
 * Brings this device into the epoch whose key it has followed: as soon as the first record of that is there, the board goes on in it, and it
 * may send once its document is what the epoch begins with. Each step is stored, and the next call goes on from there.
 */
export const adoptBoardEpoch = async (needs: AdoptNeeds): Promise<AdoptResult> =>
  (await runAttempt(needs.person, (attempt) => adopt(attempt, needs))) ?? { status: 'none' };

async function adopt(attempt: Attempt, needs: AdoptNeeds): Promise<AdoptResult> {
  const { session, person, clock, relays, keys, epochs, feed, giveUpBeaten } = needs;
  const next = await attempt.step(() =>
    session.turn(FREEZE_STORES, async (turn) => {
      const held = await readHeldBoard(turn, session, person.pubkey);
      return held && findTransition(turn, held);
    }),
  );
  if (next && !isOpened(next)) return { status: 'not-opened', epoch: next.epoch, outcome: next.outcome };
  if (!next) return finishEntry(attempt, needs);

  const epoch = deriveEpoch({ epoch: next.epoch, secret: next.secret });
  keys.learn(epoch);
  const { records } = await findRecords(attempt, relays, session.boardId, epoch);
  wipe(epoch.key);
  const frozen = await attempt.step(() =>
    session.turn(FREEZE_STORES, async (turn): Promise<FreezeResult | null> => {
      const held = await readHeldBoard(turn, session, person.pubkey);
      const row = held && (await findTransition(turn, held));
      if (!held || !isOpened(row ?? undefined) || row?.winner.id !== next.winner.id) return null;
      return freezeBoardEpoch(turn, held, row as OpenedTransition, records, { nowMs: clock.nowMs(), giveUpBeaten });
    }),
  );
  if (!frozen) return { status: 'none' };
  if (frozen.status === 'refused') return { status: 'held', reason: frozen.reason };
  if (frozen.status === 'waiting-record') {
    const since = next.observedAt;
    const isLong = Math.floor(clock.nowMs() / 1000) - since > CLOSING_RECORD_WAIT_SECONDS;
    return { status: 'waiting-record', since, isLong };
  }
  // watch and feed listen to the new epoch from now on
  await attempt.step(() => epochs.catchUp(attempt.signal));
  await attempt.step(() => feed.catchUp({ signal: attempt.signal }));
  return finishEntry(attempt, needs);
}

/** The next step on the way. A change of the present epoch's key comes before the next epoch. */
async function findTransition({ rows }: BoardTurn, { anchor }: HeldBoard): Promise<EpochTransitionRow | undefined> {
  const { currentEpoch } = anchor;
  const [present, next] = [
    await rows.get('epochTransitions', currentEpoch),
    await rows.get('epochTransitions', currentEpoch + 1),
  ];
  if (present?.phase === 'followed' && present.replaced) return present;
  return next?.phase === 'followed' ? next : undefined;
}

/** Reads the records of an epoch. The relays' reader leaves out strangers' events, and the caller judges what members sent there. */
export async function findRecords(
  attempt: Attempt,
  relays: Pick<BoardRelays, 'stored'>,
  boardId: string,
  epoch: EpochKey,
): Promise<{ readonly records: readonly HeldRecord[]; readonly eosed: readonly string[] }> {
  const { id, key } = boardScope(epoch, boardId, 'record');
  wipe(key);
  const records: HeldRecord[] = [];
  const filter = { kinds: [BOARD_RECORD_KIND], '#d': [id] };
  const { eosed } = await attempt.step(
    relays.stored([filter], (event) => void records.push({ epoch: epoch.epoch, event }), attempt.signal),
  );
  return { records, eosed };
}
