import { fromHex, toHex } from '../../../../lib/crypto/bytes.ts';
import { type Clock, nowSeconds } from '../../../../lib/flow/clock.ts';
import type { RoomInvitation } from '../../../../lib/room/invitations/invitation.ts';
import { deriveInvitationId } from '../../../../lib/room/invitations/invitation-keys.ts';
import { parseRoomLink } from '../../../../lib/room/links/room-link.ts';
import type { KeyValueStore } from '../../../../lib/storage/key-value-store.ts';
import type { RoomArchives } from '../../archive/archive-streams.ts';
import { invitationOwner, keepAdmission, keptAdmission } from '../../records/kept-admissions.ts';
import {
  listRoomRecords,
  loadSavedRoom,
  removeSavedRoom,
  roomHolders,
  type SavedRoom,
  writeSavedRoom,
} from '../../records/saved-room.ts';
import { forgetSavedRoom, rememberRoom } from '../../records/saved-rooms.ts';
import { createPersonStore, type PersonStore } from '../../records/stores.ts';
import type { BookmarkedRoom } from './bookmark-record.ts';

/**
 * What this device keeps of the rooms that follow an account. They stand apart from those of whoever else uses the device, who
 * sees them only while this account acts here.
 */
export interface AccountRooms {
  /** Those that the account has on any device, and everything else in the list of this one. Newest first. */
  list(): readonly SavedRoom[];
  /** Those that the account joined here. */
  joined(): readonly SavedRoom[];
  /** The account has joined the room here. From now on the record of that is the only one. */
  claim(room: SavedRoom): void;
  put(roomId: string, room: BookmarkedRoom, secret: string | null): void;
  drop(roomId: string): void;
  /** The room's secret in hex, when this device holds it and the link does not carry it. */
  secretOf(room: SavedRoom): string | null;
}

export type AccountRoomsNeeds = {
  /** Of all who use the device. */
  readonly storage: KeyValueStore;
  /** In which rooms are opened now: the account's own, or those that everybody here shares. */
  readonly records: PersonStore;
  readonly pubkey: string;
  readonly clock: Clock;
  readonly archives: Pick<RoomArchives, 'forgetRoom'>;
};

export function createAccountRooms({ storage, records, pubkey, clock, archives }: AccountRoomsNeeds): AccountRooms {
  const own = createPersonStore(storage, pubkey);

  return {
    list() {
      const here = listRoomRecords(records);
      const known = new Set(here.map(({ roomId }) => roomId));
      const elsewhere = listRoomRecords(own).filter(({ roomId }) => !known.has(roomId));
      return [...here, ...elsewhere].sort((a, b) => b.openedAt - a.openedAt);
    },
    joined: () => listRoomRecords(records).filter(({ joinedAs }) => joinedAs === pubkey),
    claim(room) {
      removeSavedRoom(own, room.roomId);
      // an account that has its records to itself has only this one, in either place
      writeSavedRoom(records, room);
    },
    put(roomId, room, secret) {
      const here = loadSavedRoom(records, roomId);
      const keptIn = here?.joinedAs === pubkey ? records : own;
      const openedAt = Math.max(room.openedAt, loadSavedRoom(keptIn, roomId)?.openedAt ?? 0);
      const { link, name = null, chatLabel = '', endsAt = null, destruct = false, startsAt } = room;
      const opened = { roomId, link, openedAt, name, chatLabel, endsAt, destruct };
      rememberRoom(keptIn, startsAt === undefined ? opened : { ...opened, startsAt });
      const invitation = groupInvitationOf(room.link);
      if (!invitation || here?.keep === false || secret === null || secretBy(invitation) !== null) return;
      const admission = { roomSecret: fromHex(secret), ends: room.endsAt, destruct: room.destruct };
      keepAdmission(records, deriveInvitationId(invitation), admission, nowSeconds(clock));
    },
    drop(roomId) {
      const here = loadSavedRoom(records, roomId);
      // somebody else at this device may still want the room
      if (here && (here.joinedAs ?? pubkey) === pubkey) forgetSavedRoom(records, roomId);
      removeSavedRoom(own, roomId);
      if (roomHolders(storage).has(roomId)) return;
      archives
        .forgetRoom(roomId)
        .catch((error) => console.warn('What a room has left here could not be removed:', error));
    },
    secretOf({ link }) {
      const invitation = groupInvitationOf(link);
      return invitation && secretBy(invitation);
    },
  };

  function secretBy(invitation: RoomInvitation): string | null {
    const now = nowSeconds(clock);
    const admission =
      invitationOwner(records, invitation, now) ?? keptAdmission(records, deriveInvitationId(invitation), now);
    return admission && toHex(admission.roomSecret);
  }
}

/** Links for one person also need this device's own right to enter, which no other device can give it. */
function groupInvitationOf(link: string): RoomInvitation | null {
  const { invitation } = parseRoomLink(link);
  return invitation?.persistent ? invitation : null;
}
