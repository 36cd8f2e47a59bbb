import type { PersonaView } from '../custody/types.ts';
import type { AdminRoles, GroupMember } from '../engine/types.ts';
import { readMembershipJournal } from '../revocation/membership-journal.ts';
import { decodeRemoval } from '../revocation/removal.ts';
import { mustHold } from './room-error.ts';

/** Who may change who is in a group, and how. */

export const mustBeAdmin = ({ ownIsAdmin }: AdminRoles): void => mustHold(ownIsAdmin, 'admin-required');

/** One whose Welcome has still to go out is no member yet. */
const mustBeMember = (members: readonly GroupMember[], leafId: string): void =>
  mustHold(
    members.some((member) => member.leafId === leafId && !member.pending),
    'not-current-member',
  );

/**
 * Somebody else may have a device of this group, and could read along. Until it is known to be out, nothing is written here and nobody
 * comes in: a change that takes it out may still lose against another's.
 */
export async function checkKeeperHolds(view: PersonaView, session: string): Promise<void> {
  const { removals } = await readMembershipJournal(view);
  const isOut = removals.every(
    (entry) => entry.session !== session || !entry.compromised || decodeRemoval(entry).mls === 'Committed',
  );
  mustHold(isOut, 'compromised-removal');
}

/** The admins after one change. `expected` are those whom the person has seen. */
export function nextAdminLeafIds(
  roles: AdminRoles,
  members: readonly GroupMember[],
  leafId: string,
  makeAdmin: boolean,
  expected: string,
): readonly string[] {
  const { adminLeafIds, adminSetCommitment } = roles;
  mustBeAdmin(roles);
  mustHold(adminSetCommitment === expected, 'stale-admin-policy');
  mustBeMember(members, leafId);
  mustHold(adminLeafIds.includes(leafId) !== makeAdmin, 'unchanged-role');
  const next = makeAdmin ? [...adminLeafIds, leafId].sort() : adminLeafIds.filter((each) => each !== leafId);
  mustHold(next.length > 0, 'last-admin');
  return next;
}
