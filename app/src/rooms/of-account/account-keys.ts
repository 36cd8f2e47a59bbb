import { fromHex, toHex } from '../../../../lib/crypto/bytes.ts';
import { type Clock, nowSeconds } from '../../../../lib/flow/clock.ts';
import { invitationAuthority, type RoomInvitation } from '../../../../lib/room/invitations/invitation.ts';
import { parseRoomLink } from '../../../../lib/room/links/room-link.ts';
import { invitationOwner, isKeyOf, keepAdmission, keptAdmission } from '../../records/kept-admissions.ts';
import { unlessSealed } from '../../records/records.ts';
import {
  isOwnedByOther,
  mergeRoomOwnerRecord,
  type RoomOwnerRecord,
  readRoomOwnerRecord,
  roomOwnerRecordAdds,
  saveRoomOwnerRecord,
} from '../../records/room-owner.ts';
import { loadSavedRoom } from '../../records/saved-room.ts';
import type { PersonStore } from '../../records/stores.ts';
import type { BookmarkedRoom, BookmarkValue } from './bookmark-record.ts';

/** What the link to a group room does not carry: the way in, and the right to keep the room. */
export type RoomKeys = Pick<BookmarkValue, 'secret' | 'owner'>;

export interface AccountKeys {
  /** Keeps the keys of a bookmark that lead to its room, and gives them together with those that this device has besides. */
  join(roomId: string, room: BookmarkedRoom, known: RoomKeys): RoomKeys;
}

export type AccountKeysNeeds = { readonly records: PersonStore; readonly pubkey: string; readonly clock: Clock };

/** Whatever an account may do in a group room, it may do on all its devices. */
export function createAccountKeys({ records, pubkey, clock }: AccountKeysNeeds): AccountKeys {
  return {
    join(roomId, room, known) {
      const { invitation } = parseRoomLink(room.link);
      // links for one person also need this device's own right to enter, which no other device can give it
      if (!invitation?.persistent) return known;
      // a record that cannot be read holds up no other room
      return unlessSealed(
        () => ({
          secret: secretBy(invitation) ?? keepSecret(known.secret, invitation, roomId, room),
          owner: joinOwners(known.owner, invitation, roomId),
        }),
        known,
      );
    },
  };

  function secretBy(invitation: RoomInvitation): string | null {
    const admission = invitationOwner(records, invitation) ?? keptAdmission(records, invitation, nowSeconds(clock));
    return admission && toHex(admission.roomSecret);
  }

  function keepSecret(known: string | null, invitation: RoomInvitation, roomId: string, room: BookmarkedRoom) {
    const isWanted = loadSavedRoom(records, roomId)?.keep !== false;
    if (known === null || !isWanted) return known;
    const admission = { roomSecret: fromHex(known), ends: room.endsAt, destruct: room.destruct };
    keepAdmission(records, invitation, admission, nowSeconds(clock));
    return known;
  }

  function joinOwners(known: RoomOwnerRecord | null, invitation: RoomInvitation, roomId: string) {
    const isSound = ({ key }: RoomOwnerRecord) => isKeyOf(fromHex(key), invitationAuthority(invitation));
    const kept = readRoomOwnerRecord(records, pubkey, roomId);
    const isForHere = known && (kept ? kept.key === known.key : isSound(known));
    if (isForHere && roomOwnerRecordAdds(kept, known)) saveRoomOwnerRecord(records, pubkey, roomId, known);

    const here = kept ?? ownerByLink(invitation, roomId);
    if (!here || !roomOwnerRecordAdds(known, here) || !isSound(here)) return known;
    return known && isSound(known) ? mergeRoomOwnerRecord(known, here) : here;
  }

  /** Whoever made the link at this device keeps the room. */
  function ownerByLink(invitation: RoomInvitation, roomId: string): RoomOwnerRecord | null {
    const made = invitationOwner(records, invitation);
    if (!made || isOwnedByOther(records, pubkey, roomId)) return null;
    return { key: toHex(made.inviterSk), members: [], removed: [] };
  }
}
