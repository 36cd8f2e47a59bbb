import type { PersonaView } from '../custody/types.ts';
import type { AdminRoles, GroupMember } from '../engine/types.ts';
import type { DriverNeeds, OpenRoom } from './room-calls.ts';
import { mustHold } from './room-error.ts';

/** The checks of who may change a group's members, and how. */

export const mustBeAdmin = ({ ownIsAdmin }: AdminRoles): void => mustHold(ownIsAdmin, 'admin-required');

/** Refuses unless the leaf is a member's. A newcomer whose Welcome has still to go out is no member yet. */
const mustBeMember = (members: readonly GroupMember[], leafId: string): void =>
  mustHold(
    members.some((member) => member.leafId === leafId && !member.pending),
    'not-current-member',
  );

/** Refuses as long as a stranger may read the group with a lost device: this device then writes nothing there, and lets no guest in. */
export async function mustBeUncompromised(
  { hasCompromisedDevice }: Pick<DriverNeeds, 'hasCompromisedDevice'>,
  view: PersonaView,
  persona: string,
  room: OpenRoom,
): Promise<void> {
  mustHold(!(await hasCompromisedDevice(view, persona, room)), 'compromised-removal');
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
