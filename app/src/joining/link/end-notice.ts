import { type Clock, nowSeconds } from '../../../../lib/flow/clock.ts';
import type { Transport } from '../../../../lib/nostr/transport.ts';
import { invitationAuthority, type RoomInvitation } from '../../../../lib/room/invitations/invitation.ts';
import { deriveInvitationId } from '../../../../lib/room/invitations/invitation-keys.ts';
import {
  decodeInvitationRetirementNotice,
  type InvitationRetirement,
} from '../../../../lib/room/invitations/retirement.ts';
import { KINDS } from '../../../../lib/room/kinds.ts';
import type { RoomAccess } from '../../open/room-context.ts';
import { listRoomRecords } from '../../records/saved-room.ts';
import { invitationOf } from '../../records/saved-rooms.ts';
import type { PersonStore } from '../../records/stores.ts';
import type { RoomEnd } from '../../room/endings/room-ended.ts';

/** Whoever ends a room says so at its link, where devices find it that lack the room's newer keys. */
export type EndNoticeNeeds = {
  readonly store: PersonStore;
  readonly clock: Clock;
  ended(end: RoomEnd): void;
  openPool(room: Pick<RoomAccess, 'roomId' | 'relays'>): Transport;
};

export function createEndNotices({ store, clock, ended, openPool }: EndNoticeNeeds) {
  function take(roomId: string, invitation: RoomInvitation, { ended: isOver, destruct }: InvitationRetirement): void {
    // whoever was let in may invite others, and end their own invitation, but not the room
    if (!isOver || invitationAuthority(invitation) !== invitation.inviter) return;
    ended({ roomId, how: 'byKeeper', at: nowSeconds(clock), destruct });
  }

  return {
    /** A link opened nothing, for this reason: so much for the saved rooms to which it led. */
    found(link: string, retirement: InvitationRetirement): void {
      const invitation = invitationOf(link);
      if (!invitation) return;
      const id = deriveInvitationId(invitation);
      for (const { roomId, link: known } of listRoomRecords(store)) {
        const other = invitationOf(known);
        // whoever holds a link can write one with its bearer that names them, and retire that
        const isSame = other?.inviter === invitation.inviter && deriveInvitationId(other) === id;
        if (isSame) take(roomId, other, retirement);
      }
    },
    /** Waits for a notice about a room. Gives the end of that. */
    follow(access: Pick<RoomAccess, 'roomId' | 'relays' | 'invitation'>): () => void {
      const { roomId, invitation } = access;
      if (!invitation) return () => {};
      const transport = openPool(access);
      const { inviter } = invitation;
      const filter = {
        kinds: [KINDS.INVITATION_RETIREMENT],
        authors: [inviter],
        '#d': [deriveInvitationId(invitation)],
      };
      transport.subscribe([filter], (event) => {
        const retirement = decodeInvitationRetirementNotice(event, invitation);
        if (retirement) take(roomId, invitation, retirement);
      });
      return transport.close;
    },
  };
}
