import { publicKeyOf } from '../../crypto/nostr-keys.ts';
import { type Clock, nowSeconds } from '../../flow/clock.ts';
import { EPOCH_STORES } from '../epochs/install-epoch.ts';
import type { BoardPerson, BoardSession, BoardTurn, EpochWatch } from '../ports.ts';
import { readCurrentRecord } from '../record/installed-record.ts';
import type { VerifiedRecord } from '../record/verify-record.ts';
import { ACTIVITY_STORES, type BoardActivity, inspectBoardActivity } from '../session/activity.ts';
import { BoardHeldError, WriterHoldError } from '../session/errors.ts';
import { extendTurn } from '../session/extend-turn.ts';
import type { KeeperRow } from '../store/keeper-rows.ts';
import type { StoreName } from '../store/schema.ts';
import { KeeperRekeyRefusal } from './refusal.ts';

/** One step of a change of key, on the device that keeps the board. */
export type KeeperTurn = BoardTurn & {
  readonly activity: BoardActivity;
  readonly keeper: KeeperRow;
  /** The record of the present epoch that holds now. */
  readonly current: VerifiedRecord;
  readonly nowMs: number;
  /** The present time in whole seconds. */
  readonly now: number;
};

export type RunKeeperTurn = <T>(step: (turn: KeeperTurn) => Promise<T>) => Promise<T>;

export type KeeperTurnNeeds = {
  readonly session: BoardSession;
  readonly person: BoardPerson;
  readonly epochs: EpochWatch;
  readonly clock: Clock;
};

const KEEPER_STORES = [
  ...new Set<StoreName>([
    ...ACTIVITY_STORES,
    ...EPOCH_STORES,
    'blocked',
    'clients',
    'keeper',
    'keeperRekeys',
    'receiverRates',
    'registry',
  ]),
];

export const createKeeperTurns =
  ({ session, person, epochs, clock }: KeeperTurnNeeds): RunKeeperTurn =>
  (step) =>
    session.turn(KEEPER_STORES, async (turn) => {
      person.signal?.throwIfAborted();
      const nowMs = clock.nowMs();
      const now = nowSeconds({ ...clock, nowMs: () => nowMs });
      const { rows, counters } = turn;
      // the keeper may be about to answer a rekey that no device can open
      const allow = { epochTransition: true };
      const activity = await inspectBoardActivity(turn, { person: person.pubkey, now, epochs, allow });
      if (counters.epochEntry) throw new BoardHeldError({ reason: 'epoch-entry' });
      if (counters.writerHold) throw new WriterHoldError(counters.writerHold);

      const keeper = await rows.get('keeper');
      const isOwn = keeper && publicKeyOf(keeper.authoritySecretKey) === activity.authority;
      if (!isOwn) throw new KeeperRekeyRefusal('invalid-state', 'this device does not keep the board');
      const epoch = await rows.get('epochs', activity.epoch);
      const records = await rows.get('records', activity.epoch);
      const current = epoch && records && readCurrentRecord(records, epoch);
      if (current?.body.keeper !== person.pubkey) {
        throw new KeeperRekeyRefusal('invalid-state', 'current record is not this keeper’s');
      }
      return step(extendTurn(turn, { activity, keeper, current, nowMs, now }));
    });
