import { type Approvals, hostApprovals } from './approval/keeper-host.ts';
import type { KeeperChange } from './keeper/change.ts';
import { keeperChangeOfPlan } from './keeper/change.ts';
import { type CloseNeeds, forgetCalledOff, requestCloseBoard, resumeCloseBoard } from './keeper/close.ts';
import { createKeeperDuty } from './keeper/duty.ts';
import {
  cancelKeeperRekey,
  confirmKeeperChange,
  readHeldIntent,
  requestKeeperChange,
  reviewKeeperChange,
  waitingChange,
} from './keeper/intent.ts';
import { createKeeperTurns } from './keeper/keeper-turn.ts';
import { createNewcomersDuty } from './keeper/newcomers.ts';
import type { RekeyPlan } from './keeper/plan.ts';
import { inspectKeyProgress, type KeyProgress } from './keeper/progress.ts';
import type { PublishNeeds } from './keeper/publish.ts';
import type { ReviewedPlan } from './keeper/review.ts';
import { createUnseenTextsDuty } from './keeper/unseen-texts.ts';
import { findSecurityChange } from './people/security-change.ts';
import type { RelayChange } from './places/change.ts';
import { changeBoardRelays, type MoveNeeds, type MoveResult } from './places/move.ts';
import { inspectRelayWayOut, type RelayWayOut } from './places/way-out.ts';
import type { CallDuties, Duty } from './upkeep/duties.ts';

/** The decisions of the keeper for all members of a board. Once asked for, each goes on whatever happens to this window. */
export type KeptBoard = {
  /** The requests of people who ask to come onto the board. */
  readonly approvals: Approvals;
  /** What a change would do, and to whom. Stores nothing. */
  review(change: KeeperChange): Promise<ReviewedPlan>;
  /** Gives null once it is asked for. When it leaves out others than the keeper has read, it gives what they are to read before. */
  change(change: KeeperChange, reviewed: RekeyPlan): Promise<ReviewedPlan | null>;
  /** What is asked for and does not hold yet. */
  pending(): Promise<KeeperChange | null>;
  /** How far that has come, until all relays have it. */
  progress(): Promise<KeyProgress | null>;
  /** Gives false when a relay may have the new key already. */
  cancel(): Promise<boolean>;
  /** Null when the person has changed meanwhile. */
  move(change: RelayChange): Promise<MoveResult | null>;
  /** Whether the board should go to other relays, because those that it has don't take its new key. */
  wayOut(): Promise<RelayWayOut>;
  /** Ends the board for all members, once all edits of this device are out. */
  close(how?: { readonly discardUnsent?: boolean }): Promise<void>;
  /** The keeper has read that the board stays open. */
  forgetCalledOff(): Promise<void>;
};

type KeepingNeeds = PublishNeeds &
  CloseNeeds &
  MoveNeeds & {
    readonly call: CallDuties;
    /** Newcomers need another snapshot, as when the board has a new key here. */
    entered(): void;
    /** Whether a closing is called off, and the keeper has not read that yet. */
    showCalledOff(isCalledOff: boolean): void;
  };

const CLOSE_AGAIN_MS = 5_000;
const NOTHING_TO_DO_MS = 3_600_000;

export function keepBoard(needs: KeepingNeeds): { readonly kept: KeptBoard; readonly duties: readonly Duty[] } {
  const { session, call, entered, showCalledOff } = needs;

  const closing: Duty = {
    name: 'closing',
    needs: ['online'],
    lane: 'keeper',
    async run() {
      const { status } = await resumeCloseBoard(needs);
      showCalledOff(status === 'called-off');
      // the screen opens the board for reading
      if (status === 'ended') void session.close();
      return { again: status === 'waiting' ? CLOSE_AGAIN_MS : NOTHING_TO_DO_MS };
    },
  };

  const security: Duty = {
    name: 'security',
    needs: ['online'],
    lane: 'keeper',
    async run() {
      const wanted = await createKeeperTurns(needs)(findSecurityChange);
      if (wanted) {
        await requestKeeperChange(session, wanted);
        call('keeper');
      }
      return { again: NOTHING_TO_DO_MS };
    },
  };

  const { approvals, duty: letIn } = hostApprovals(needs);

  return {
    kept: {
      approvals,
      review: (wanted) => reviewKeeperChange(needs, wanted),
      async change(wanted, reviewed) {
        const again = await confirmKeeperChange(needs, wanted, reviewed);
        if (!again) call('keeper');
        return again;
      },
      pending: () =>
        session.turn(['keeperRekeys'], async (turn) => {
          const intent = await readHeldIntent(turn);
          return intent ? keeperChangeOfPlan(intent.plan) : waitingChange(turn.counters);
        }),
      progress: () => inspectKeyProgress(needs),
      cancel: () => cancelKeeperRekey(needs),
      move: (wanted) => changeBoardRelays(needs, wanted),
      wayOut: () => inspectRelayWayOut(session, needs.clock),
      async close({ discardUnsent = false } = {}) {
        await requestCloseBoard(needs, discardUnsent);
        call('closing');
      },
      async forgetCalledOff() {
        await forgetCalledOff(session);
        call('closing');
      },
    },
    // people may ask as soon as they can have the link
    duties: [
      letIn,
      createKeeperDuty({
        ...needs,
        adopted() {
          entered();
          call(letIn.name);
        },
      }),
      closing,
      security,
      createUnseenTextsDuty({ session, shortened: entered }),
      createNewcomersDuty(needs),
    ],
  };
}
