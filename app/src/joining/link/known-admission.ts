import { type Clock, nowSeconds } from '../../../../lib/flow/clock.ts';
import { invitationOf } from '../../../../lib/home-node/any-link.ts';
import type { DelegatedAdmission } from '../../../../lib/room/invitations/grant.ts';
import { invitationAuthority, type RoomInvitation } from '../../../../lib/room/invitations/invitation.ts';
import { deriveInvitationId } from '../../../../lib/room/invitations/invitation-keys.ts';
import { deriveRoom } from '../../../../lib/room/room-keys.ts';
import type { RoomAccess } from '../../open/room-context.ts';
import type { ApprovedRooms } from '../../records/approved-rooms.ts';
import { invitationOwner, type KeptAdmission, keptAdmission } from '../../records/kept-admissions.ts';
import type { RotatedRoomAccess } from '../../records/rotated-rooms.ts';
import { loadSavedRoom } from '../../records/saved-room.ts';
import type { PersonStore } from '../../records/stores.ts';
import { madeHere } from './keeper-key.ts';

/** What an invitation opens, and the rights that come with it. */
export type Admission = KeptAdmission & Pick<RoomAccess, 'approved'> & { readonly inviterSk?: Uint8Array | undefined };

export type KnownAdmissionNeeds = {
  readonly store: PersonStore;
  readonly clock: Clock;
  readonly approved: ApprovedRooms;
  /** The key with which the person goes into rooms. */
  participant(): string;
};

/** Gives what this device has kept of an invitation, or null when a member has to be asked. */
export const createKnownAdmissions =
  ({ store, clock, approved, participant }: KnownAdmissionNeeds) =>
  (invitation: RoomInvitation): Admission | null => {
    const now = nowSeconds(clock);
    if (invitation.ownerApprovedRoom !== undefined) {
      const person = participant();
      const access = approved.accessOf(invitation.ownerApprovedRoom, invitation, person);
      return access && admittedByOwner(approved, person, access);
    }
    const owned = invitationOwner(store, invitation);
    if (owned) return owned;
    const kept = keptAdmission(store, invitation, now);
    // the same invitation written as another kind of link is none that this device was let in by
    if (kept && invitation.persistent === !kept.delegate) return kept;
    return ownRoom(store, invitation);
  };

/**
 * Finds the person's own room. Another device of its maker may have given it another link since, and this one lets no guest in:
 * without this, the maker would wait at the door of their own room. So would a maker whose program ended while it replaced the
 * link. Only the list of rooms is believed that the link is one of this room.
 */
function ownRoom(store: PersonStore, invitation: RoomInvitation): Admission | null {
  const made = madeHere(store, invitationAuthority(invitation));
  const saved = made && loadSavedRoom(store, deriveRoom(made.roomSecret).roomId);
  const listed = saved && invitationOf(saved.link);
  if (!made || !listed || deriveInvitationId(listed) !== deriveInvitationId(invitation)) return null;
  const { roomSecret, ends, destruct } = made;
  return { roomSecret, ends, destruct };
}

export const admittedByDelegate = ({ secret, delegate, epoch }: DelegatedAdmission): Admission => ({
  roomSecret: secret,
  delegate,
  reached: epoch ?? undefined,
});

export const admittedByOwner = (
  approved: ApprovedRooms,
  participant: string,
  access: RotatedRoomAccess,
): Admission => ({
  roomSecret: access.roomSecret,
  inviterSk: access.ownerSk,
  approved: approved.approvalOf(participant, access),
});
