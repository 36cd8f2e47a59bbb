import type { AdminRoles, GroupMember } from '../engine/types.ts';
import { mustHold } from './room-error.ts';

/** Who may change who is in a group, and how. */

export const mustBeAdmin = ({ ownIsAdmin }: AdminRoles): void => mustHold(ownIsAdmin, 'admin-required');

/** One whose Welcome has still to go out is no member yet. */
export const mustBeMember = (members: readonly GroupMember[], leafId: string): void =>
  mustHold(
    members.some((member) => member.leafId === leafId && !member.pending),
    'not-current-member',
  );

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
