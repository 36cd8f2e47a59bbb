import { fromHex, toHex } from '../../../../lib/crypto/bytes.ts';
import { type Clock, nowSeconds } from '../../../../lib/flow/clock.ts';
import { readLink } from '../../../../lib/home-node/any-link.ts';
import type { NodeRoomDescriptor } from '../../../../lib/home-node/descriptor.ts';
import { invitationAuthority, type RoomInvitation } from '../../../../lib/room/invitations/invitation.ts';
import { takeNewerNode } from '../../home-node/move/newer-node.ts';
import { invitationOwner, isKeyOf, keepAdmission, keptAdmission } from '../../records/kept-admissions.ts';
import { adoptNodeRoom, readNodeRoom, wipeNodeRoom } from '../../records/node-rooms.ts';
import { unlessSealed } from '../../records/records.ts';
import { isMadeBy } from '../../records/room-maker.ts';
import {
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

/** Brings the keys of group rooms to each device of an account: what it may do there, it may do on all of them. */
export function createAccountKeys({ records, pubkey, clock }: AccountKeysNeeds): AccountKeys {
  return {
    join(roomId, room, known) {
      const { invitation = null, node = null } = readLink(room.link) ?? {};
      if (node) return unlessSealed(() => joinOnNode(node, known), known);
      // links for one person also need this device's own right to enter, which no other device can give it
      if (!invitation?.persistent) return known;
      // a record that cannot be read holds up no other room
      return unlessSealed(
        () => ({
          secret: secretBy(invitation) ?? keepSecret(known.secret, invitation, roomId, room),
          owner: joinOwners(known.owner, invitationAuthority(invitation), roomId, () =>
            ownerByLink(invitation, roomId),
          ),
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

  /**
   * Gets the keys of a room on a home node. Its keeper keeps it from each computer. Other members are let in anew on each device,
   * and need not ask.
   */
  function joinOnNode(node: NodeRoomDescriptor, known: RoomKeys): RoomKeys {
    const owner = joinOwners(known.owner, node.authority, node.room);
    const now = nowSeconds(clock);
    takeNewerNode(records, node, pubkey, now);
    const kept = readNodeRoom(records, node.room, pubkey, now);
    const secret = kept ? toHex(kept.secret) : known.secret;
    wipeNodeRoom(kept);
    if (!kept && owner && secret !== null) adoptNodeRoom(records, node, pubkey, { secret, key: owner.key }, now);
    return { secret, owner };
  }

  function joinOwners(
    known: RoomOwnerRecord | null,
    authority: string,
    roomId: string,
    ownerHere: () => RoomOwnerRecord | null = () => null,
  ) {
    const isSound = ({ key }: RoomOwnerRecord) => isKeyOf(fromHex(key), authority);
    const kept = readRoomOwnerRecord(records, roomId, pubkey);
    const isForHere = known && (kept ? kept.key === known.key : isSound(known));
    if (isForHere && roomOwnerRecordAdds(kept, known)) saveRoomOwnerRecord(records, roomId, pubkey, known);

    const here = kept ?? ownerHere();
    if (!here || !roomOwnerRecordAdds(known, here) || !isSound(here)) return known;
    return known && isSound(known) ? mergeRoomOwnerRecord(known, here) : here;
  }

  /** The keeper's record, if the link was made on this device. */
  function ownerByLink(invitation: RoomInvitation, roomId: string): RoomOwnerRecord | null {
    const made = invitationOwner(records, invitation);
    if (!made || !isMadeBy(records, roomId, pubkey)) return null;
    return { key: toHex(made.inviterSk), members: [], removed: [] };
  }
}
