import type { RoomInvitation } from '../../../../lib/room/invitations/invitation.ts';

/** Who has to be there when somebody comes with the link. Null stands for an old link that carries the room's secret. */
export function whoLetsIn(invitation: RoomInvitation | null): string {
  if (!invitation) return 'This older link carries the key for this room.';
  if (invitation.ownerApprovedRoom) {
    return 'Share this invitation privately. The host needs to have the room open and approve each new device.';
  }
  return invitation.persistent
    ? 'This group stays available when everyone closes the app. Anyone with this invitation can join and read its shared history.'
    : 'Keep a member’s tab open to admit newcomers. Temporary invitation permissions last up to twelve hours.';
}
