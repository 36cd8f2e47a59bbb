import { type Clock, nowSeconds } from '../../../../lib/flow/clock.ts';
import { invitationOf } from '../../../../lib/home-node/any-link.ts';
import type { Transport } from '../../../../lib/nostr/transport.ts';
import { invitationAuthority } from '../../../../lib/room/invitations/invitation.ts';
import { deriveInvitationId } from '../../../../lib/room/invitations/invitation-keys.ts';
import {
  decodeInvitationRetirementNotice,
  decodeRoomEnd,
  type InvitationRetirement,
} from '../../../../lib/room/invitations/retirement.ts';
import { KINDS } from '../../../../lib/room/kinds.ts';
import type { RoomAccess } from '../../open/room-context.ts';
import type { SavedRoom } from '../../records/saved-room.ts';
import type { RoomEnd } from '../../room/endings/room-ended.ts';

/** The owner who ends a room says so at its link, where devices find it that lack the room's newer keys. */
export type EndNoticeNeeds = {
  /** Those that the person sees in their list. */
  rooms(): readonly SavedRoom[];
  readonly clock: Clock;
  ended(end: RoomEnd): void;
  openPool(room: Pick<RoomAccess, 'roomId' | 'relays'>): Transport;
};

export function createEndNotices({ rooms, clock, ended, openPool }: EndNoticeNeeds) {
  function take(roomId: string, { ended: isOver, destruct }: InvitationRetirement): void {
    if (isOver) ended({ roomId, how: 'byKeeper', at: nowSeconds(clock), destruct });
  }

  return {
    /** A link opened nothing, for this reason: so much for the saved rooms to which it led. */
    found(link: string, retirement: InvitationRetirement): void {
      const invitation = invitationOf(link);
      // a member who was let in may invite others, and end their own invitation, but not the room
      if (!invitation || invitationAuthority(invitation) !== invitation.inviter) return;
      const id = deriveInvitationId(invitation);
      const isSame = ({ link: known }: SavedRoom) => {
        const other = invitationOf(known);
        // a guest with a link can write one with its bearer that names them, and retire that
        return other?.inviter === invitation.inviter && deriveInvitationId(other) === id;
      };
      const led = rooms().filter(isSame);
      for (const roomId of new Set(led.map((room) => room.roomId))) take(roomId, retirement);
    },
    /** Waits for a notice about a room. Gives the end of that. */
    follow(access: Pick<RoomAccess, 'roomId' | 'relays' | 'invitation'>): () => void {
      const { roomId, invitation } = access;
      if (!invitation) return () => {};
      const transport = openPool(access);
      // the room's owner, and not the member who may have made the link
      const authority = invitationAuthority(invitation);
      const filter = {
        kinds: [KINDS.INVITATION_RETIREMENT],
        authors: [authority],
        '#d': [deriveInvitationId(invitation), roomId],
      };
      transport.subscribe([filter], (event) => {
        const end = decodeRoomEnd(event, { roomId, authority }) ?? decodeInvitationRetirementNotice(event, invitation);
        if (end) take(roomId, end);
      });
      return transport.close;
    },
  };
}
