import { isQuarantined } from '../receive/quarantine.ts';
import { devicesTooFast } from '../receive/rates.ts';
import type { GatheredEvidence } from './evidence.ts';
import type { KeeperTurn } from './keeper-turn.ts';
import type { RekeyPlan } from './plan.ts';

/** People of whom the keeper reads before a change goes out, though they stay. All lists are sorted. */
export type StayingPeople = {
  /** People who have a device that is not carried over, because edits of it wait here. */
  readonly pendingWork: readonly string[];
  /** Nothing of them is taken any more. */
  readonly quarantined: readonly string[];
  /** People of whose edits some were left out, for there were too many at once. */
  readonly rateDropped: readonly string[];
};

export type ReviewedPlan = RekeyPlan & StayingPeople;

export async function reviewPlan(
  { rows, activity }: KeeperTurn,
  evidence: GatheredEvidence,
  plan: RekeyPlan,
): Promise<ReviewedPlan> {
  const blocked = await rows.all('blocked');
  const tooFast = await devicesTooFast(rows, activity.rekeyCreatedAt ?? 0);
  const people = plan.members.map(({ p }) => p);
  const ownersOfFast = new Set(
    evidence.registry.filter(({ device }) => tooFast.has(device)).map(({ participant }) => participant),
  );
  return {
    ...plan,
    pendingWork: peopleWithPendingWork(evidence, plan),
    quarantined: people.filter((person) => isQuarantined(blocked, person)),
    rateDropped: people.filter((person) => ownersOfFast.has(person)),
  };
}

export function peopleWithPendingWork(
  { registry }: Pick<GatheredEvidence, 'registry'>,
  { dropped }: Pick<RekeyPlan, 'dropped'>,
): readonly string[] {
  const waiting = new Set(dropped.filter(({ why }) => why === 'pending-work').map(({ device }) => device));
  const owners = registry.filter(({ device }) => waiting.has(device)).map(({ participant }) => participant);
  return [...new Set(owners)].sort();
}

/** Whether there are people of whom the keeper has to read. */
export const hasToBeRead = ({
  notCarried,
  pendingFuture,
  pendingWork,
  quarantined,
  rateDropped,
}: ReviewedPlan): boolean =>
  [notCarried, pendingFuture, pendingWork, quarantined, rateDropped].some((people) => people.length > 0);
