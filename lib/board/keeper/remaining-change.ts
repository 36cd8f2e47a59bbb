import { devicePrefix } from '../encoding/client-ids.ts';
import type { BoardRecordBody } from '../record/check-record.ts';
import type { RegistryEntry } from '../record/registry.ts';
import { type KeeperChange, keeperChangeOfPlan, type PlannedChange } from './change.ts';

/** A change of key that this device had made or wanted, and whose place another one by the keeper has taken. */
export type BeatenChange = {
  readonly plans: readonly PlannedChange[];
  readonly remembered?: KeeperChange | undefined;
  /** The people whom another device of the keeper had removed with a key that was beaten as well. That device may be broken. */
  readonly removedElsewhere?: readonly string[];
  /** What held before, and what holds now. */
  readonly previous: Pick<BoardRecordBody, 'invite' | 'members'>;
  readonly winner: Pick<BoardRecordBody, 'mode' | 'members' | 'keep' | 'invite'>;
  readonly registry: readonly Pick<RegistryEntry, 'participant' | 'device'>[];
};

/** What of it is still to be done, with a key after the one that won. Null when nothing is. */
export function remainingKeeperChange(beaten: BeatenChange): KeeperChange | null {
  const { plans, remembered, removedElsewhere = [], previous, winner, registry } = beaten;
  const wanted = [...plans.map(keeperChangeOfPlan), ...(remembered ? [remembered] : [])];
  // a link for asking does not give the key, and stays
  const isSameLink = winner.mode === 'link' && winner.invite === previous.invite;

  const isListed = (person: string, { members }: Pick<BoardRecordBody, 'members'>) =>
    members.some(({ p }) => p === person);
  const isStillHere = (person: string) =>
    isListed(person, winner) ||
    registry.some(({ participant, device }) => participant === person && winner.keep.includes(devicePrefix(device)));
  const people = [
    // a removed member could come back by the old link
    ...wanted
      .flatMap((change) => (change.kind === 'remove' ? change.people : []))
      .filter((each) => isSameLink || isStillHere(each)),
    ...removedElsewhere.filter((person) => isListed(person, previous) && isStillHere(person)),
  ];
  const isApproval =
    winner.mode !== 'approve' &&
    wanted.some((change) => change.kind === 'approval-mode' || (change.kind === 'remove' && change.approve));
  if (people.length > 0) {
    return { kind: 'remove', people: [...new Set(people)].sort(), ...(isApproval && { approve: true }) };
  }
  if (isApproval) return { kind: 'approval-mode' };
  const isLinkWanted = wanted.length === 0 || wanted.some(({ kind }) => kind !== 'remove');
  return isSameLink && isLinkWanted ? { kind: 'replace-link' } : null;
}
