import type { Duty, DutyResult, EpochLabel } from '../upkeep/duties.ts';
import { type AdoptNeeds, type AdoptResult, adoptBoardEpoch } from './adopt.ts';
import { endBoardMembership } from './ending.ts';
import { type FollowNeeds, type FollowResult, followBoardEpoch } from './follow.ts';
import { enterBoardAcrossGap, type GapResult } from './gap.ts';
import type { ReloadNeeds } from './reload.ts';
import { type RepairResult, repairBoardEpoch } from './repair-epoch.ts';
import { switchToWinningRekey } from './switch.ts';

export type EpochDutyNeeds = AdoptNeeds &
  FollowNeeds &
  ReloadNeeds & {
    /** Edits may leave again, and the epoch may have other relays. */
    entered(): void;
    readonly mayAskSigner: () => boolean;
    /** Whether the signer is being asked, and the person may have to approve something there. */
    readonly isSignerAsked: () => boolean;
    /** For what lasts until the person has done something. */
    show(label: EpochLabel): void;
  };

/** The wait for a change of which another part tells this duty. */
const NOTHING_TO_DO_MS = 3_600_000;
/** For what relays or the keeper have not sent yet. */
const LOOK_AGAIN_MS = 60_000;

const LABELS = new Map<string, EpochLabel>([
  ['deep-loss', 'deep-loss'],
  ['fork-at-checkpoint', 'fork'],
  ['later-only', 'stale-chain'],
  ['unreadable-lower', 'waiting-keeper'],
]);

type Step = FollowResult | AdoptResult | GapResult | RepairResult;

/** Brings this device into each new epoch of the board. To be called when there is a new key. */
export function createEpochDuty(given: EpochDutyNeeds): Duty {
  let isShown = false;
  const needs: EpochDutyNeeds = {
    ...given,
    mayAskSigner() {
      const mayAsk = given.mayAskSigner();
      if (mayAsk) {
        isShown = true;
        given.show('needs-signer');
      }
      return mayAsk;
    },
  };
  return {
    name: 'epoch',
    needs: [],
    lane: 'epoch',
    async run(): Promise<DutyResult> {
      const result = await conclude(needs, await goOn(needs));
      if (result.show === undefined && !isShown) return result;
      isShown = result.show !== undefined;
      return { show: null, ...result };
    },
  };
}

async function goOn(needs: EpochDutyNeeds): Promise<Step> {
  for (const step of [switchToWinningRekey, followBoardEpoch]) {
    const followed = await step(needs);
    if (followed.status === 'held') return followed;
  }
  const adopted = await adoptBoardEpoch(needs);
  const crossed = adopted.status === 'waiting-record' && adopted.isLong ? await enterBoardAcrossGap(needs) : adopted;
  return crossed.status === 'gapped' || crossed.status === 'skipped' ? repairBoardEpoch(needs) : crossed;
}

async function conclude(needs: EpochDutyNeeds, found: Step): Promise<DutyResult> {
  switch (found.status) {
    case 'none':
      return { again: NOTHING_TO_DO_MS };
    case 'entered':
      needs.entered();
      // there may be more of them
      return { again: 0 };
    case 'not-opened':
      // from now on there is nothing to send or to hear: the screen opens the board for reading
      if (await endBoardMembership(needs, found.epoch)) void needs.session.close();
      return { again: LOOK_AGAIN_MS };
    default:
      return waitFor(found, needs);
  }
}

function waitFor(found: Step, { isSignerAsked }: EpochDutyNeeds): DutyResult {
  const reason = 'reason' in found ? found.reason : null;
  // the signer is not asked while the person does not look at the window
  if (reason === 'signer') return { again: LOOK_AGAIN_MS, show: isSignerAsked() ? 'needs-signer' : 'following' };
  // its person is told beside the change itself how far that has come
  if (reason === 'own-intent') return { again: LOOK_AGAIN_MS };
  const label = reason === null ? 'waiting-keeper' : LABELS.get(reason);
  return { again: LOOK_AGAIN_MS, show: label ?? 'following' };
}
