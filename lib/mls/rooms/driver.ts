import { type AdminActions, createAdminActions } from './admin-roles.ts';
import { createRoomCreation, type RoomCreation } from './create.ts';
import { createRoomDriving } from './drive.ts';
import { createRoomInvitations, type RoomInvitations } from './invitations.ts';
import { createRoomProcessing } from './process.ts';
import { createRoomReading, type RoomReading } from './read.ts';
import { createRoomRenaming, type RoomRenaming } from './rename.ts';
import { createRoomCalls, type DriverNeeds } from './room-calls.ts';
import { createRoomSending, type RoomSending } from './send.ts';
import type { DrivenRooms, DriverOutcome } from './types.ts';
import { createRoomUpdating, type RoomUpdating } from './update.ts';

/**
 * A person's private groups in this browser. A call asks the witness first, takes one step of a group, and stores it together with the
 * group's record: so several windows may act at once, and each call can be cut off anywhere. Bytes that are handed in belong to the
 * caller again when the call has ended.
 */
export interface MlsRoomDriver
  extends DrivenRooms,
    RoomReading,
    RoomCreation,
    RoomSending,
    RoomRenaming,
    RoomUpdating,
    RoomInvitations,
    AdminActions {
  /** Joins a group without named admins. Every build that has private groups refuses that. */
  join(): Promise<DriverOutcome<never>>;
  /** Every call that is under way ends as "stale". Later ones are not concerned. */
  invalidate(): void;
}

export function createMlsRoomDriver(needs: DriverNeeds): MlsRoomDriver {
  const rooms = createRoomCalls(needs);
  const { create } = createRoomCreation(rooms);
  const { read, groupId, findJoin, driverState, confirmTransport } = createRoomReading(rooms);
  const { rename } = createRoomRenaming(rooms);
  const { send } = createRoomSending(rooms);
  const { drive } = createRoomDriving(rooms);
  const { process } = createRoomProcessing(rooms);
  const { update } = createRoomUpdating(rooms);
  const invitations = createRoomInvitations(rooms);
  const admins = createAdminActions(rooms);

  return {
    invalidate: rooms.invalidate,
    create,
    join: async () => ({ state: 'refused', reason: 'wrong-profile' }),
    read,
    groupId,
    findJoin,
    rename,
    driverState,
    confirmTransport,
    send,
    drive,
    process,
    update,
    issueAdminInvitation: invitations.issueAdminInvitation,
    exportAdminInvitation: invitations.exportAdminInvitation,
    acceptAdminInvitation: invitations.acceptAdminInvitation,
    adminInvitationResponse: invitations.adminInvitationResponse,
    adminInvitationResponseAction: invitations.adminInvitationResponseAction,
    removeAdminInvitationMember: admins.removeAdminInvitationMember,
    changeAdminRole: admins.changeAdminRole,
  };
}
