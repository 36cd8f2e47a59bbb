import { type Clock, nowSeconds } from '../../flow/clock.ts';
import type { BoardPerson, BoardSession, BoardTurn, EpochWatch } from '../ports.ts';
import type { ClockSample } from '../receive/feed-types.ts';
import { ACTIVITY_STORES, type BoardActivity, inspectBoardActivity } from '../session/activity.ts';
import { extendTurn } from '../session/extend-turn.ts';
import type { StoreName } from '../store/schema.ts';

/**
 * One step of sending. It reads and writes in one turn: between two turns another member's edit may come, and on a busy board one always
 * does.
 */
export type SenderTurn = BoardTurn & {
  readonly activity: BoardActivity;
  /** The present time in milliseconds. It is read once, so that all steps of a turn happen at one moment. */
  readonly nowMs: number;
  /** The present time in whole seconds. */
  readonly now: number;
};

/** The keys and clock samples that signing needs. */
export type SigningKeys = {
  readonly deviceSecretKey: Uint8Array;
  readonly samples: readonly ClockSample[];
};

export type RunSenderTurn = <T>(step: (turn: SenderTurn) => Promise<T>) => Promise<T>;

export type SenderTurnNeeds = {
  readonly session: BoardSession;
  readonly person: BoardPerson;
  readonly epochs: EpochWatch;
  readonly clock: Clock;
};

const SENDER_STORES = [
  ...ACTIVITY_STORES,
  'batches',
  'clients',
  'docUpdates',
  'inbox',
  'outbox',
  'signed',
] as const satisfies readonly StoreName[];

export const createSenderTurns =
  ({ session, person, epochs, clock }: SenderTurnNeeds, otherStores: readonly StoreName[] = []): RunSenderTurn =>
  (step) =>
    session.turn([...SENDER_STORES, ...otherStores], async (turn) => {
      person.signal?.throwIfAborted();
      const nowMs = clock.nowMs();
      const now = nowSeconds({ ...clock, nowMs: () => nowMs });
      const activity = await inspectBoardActivity(turn, { person: person.pubkey, now, epochs });
      return step(extendTurn(turn, { activity, nowMs, now }));
    });
