import { isHexKey } from '../../check.ts';
import type { Step } from '../engine/types.ts';
import { mustBeAdmin, mustBeUncompromised, nextAdminLeafIds } from './guards.ts';
import { type RoomCalls, type RoomStep, withValue } from './room-calls.ts';
import { mustHold } from './room-error.ts';
import type { DriverOutcome, RoomCustody, StepReport } from './types.ts';

export interface AdminActions {
  removeAdminInvitationMember(
    custody: RoomCustody,
    session: string,
    leafId: string,
  ): Promise<DriverOutcome<StepReport>>;
  /** `adminSetCommitment` stands for the admins whom the person has seen. */
  changeAdminRole(
    custody: RoomCustody,
    session: string,
    leafId: string,
    makeAdmin: boolean,
    adminSetCommitment: string,
  ): Promise<DriverOutcome<StepReport>>;
}

/** What only admins do. It holds once the home server has it before any other change. */
export function createAdminActions(rooms: RoomCalls): AdminActions {
  const change = (custody: RoomCustody, id: string, take: RoomStep<Step>['take']) =>
    rooms.call(custody, async (call) =>
      withValue(await rooms.step(call, id, { take }), ({ step: _, ...report }): StepReport => report),
    );

  return {
    removeAdminInvitationMember: (custody, id, leafId) =>
      change(custody, id, async ({ session }) => {
        mustHold(isHexKey(leafId), 'malformed');
        const roles = session.getCurrentAdminRolesV1();
        mustBeAdmin(roles);
        // a member whose Welcome seems to wait here can be removed, too: a guest could make it seem so, and read along
        mustHold(
          session.members.some((member) => member.leafId === leafId),
          'not-current-member',
        );
        mustHold(
          roles.adminLeafIds.some((each) => each !== leafId),
          'last-admin',
        );
        return session.remove(rooms.now(), leafId);
      }),

    changeAdminRole: (custody, id, leafId, makeAdmin, adminSetCommitment) =>
      change(custody, id, async (room, view) => {
        const { session } = room;
        await mustBeUncompromised(rooms, view, custody.vault.persona, room);
        mustHold([leafId, adminSetCommitment].every(isHexKey), 'malformed');
        const roles = session.getCurrentAdminRolesV1();
        const next = nextAdminLeafIds(roles, session.members, leafId, makeAdmin, adminSetCommitment);
        return session.setAdminRolesV1(rooms.now(), adminSetCommitment, next);
      }),
  };
}
