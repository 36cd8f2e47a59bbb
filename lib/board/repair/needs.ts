import { nowSeconds } from '../../flow/clock.ts';
import type { BoardPerson, BoardTurn, EpochWatch } from '../ports.ts';
import type { ReceiveNeeds } from '../receive/context.ts';
import {
  ACTIVITY_STORES,
  type ActivityAllowances,
  type BoardActivity,
  inspectBoardActivity,
} from '../session/activity.ts';
import type { StoreName } from '../store/schema.ts';

export type RepairNeeds = ReceiveNeeds & { readonly person: BoardPerson; readonly epochs: EpochWatch };

/** One step of a repair, in which this device may send for the board. `now` is whole seconds. */
export type RepairStep = { readonly turn: BoardTurn; readonly activity: BoardActivity; readonly now: number };

/** For a device that has lost edits of its own: it may not write, but it may look for them. */
export const OWN_CLOCK: ActivityAllowances = { epochTransition: true, writerHold: true };

export const repairTurn = <T>(
  { session, clock, person, epochs }: RepairNeeds,
  stores: readonly StoreName[],
  step: (step: RepairStep) => Promise<T>,
  allow: ActivityAllowances = {},
): Promise<T> =>
  session.turn([...ACTIVITY_STORES, ...stores], async (turn) => {
    person.signal?.throwIfAborted();
    const now = nowSeconds(clock);
    const activity = await inspectBoardActivity(turn, { person: person.pubkey, now, epochs, allow });
    return step({ turn, activity, now });
  });
