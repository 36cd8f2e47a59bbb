import type { RoomInvitation } from '../../../../lib/room/invitations/invitation.ts';

export const LINK_OVER = 'Whoever made this room’s link has replaced it. They can give you the new one.';

export const HOST_LETS_IN =
  'People with the link ask to join, and whoever keeps the room on their node lets them in. The link itself opens nothing.';

/**
 * Who has to be there when a guest comes with the link. Null stands for an old link that carries the room's secret. `canAnswer`:
 * this device may let people in.
 */
export function whoLetsIn(invitation: RoomInvitation | null, canAnswer: boolean): string {
  if (!invitation) return 'This older link carries the key for this room.';
  if (invitation.ownerApprovedRoom) {
    return 'Share this invitation privately. The host needs to have the room open and approve each new device.';
  }
  if (invitation.persistent) {
    return 'This group stays available when everyone closes the app. Anyone with this invitation can join and read its shared history.';
  }
  return canAnswer
    ? 'Keep a member’s tab open to admit newcomers. Temporary invitation permissions last up to twelve hours.'
    : 'This device can no longer let people in with this link: its permission from the device that made the link has run out. Make a link from this device and share that one instead, then keep the room open here so it can let them in.';
}

/** For a room that has no other member yet. */
export const newcomersNote = (asks: boolean): string =>
  asks ? 'People with the link ask to join, and you let them in.' : 'Anyone with the link can join.';
