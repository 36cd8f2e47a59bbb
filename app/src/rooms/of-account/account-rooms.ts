import { type Clock, nowSeconds } from '../../../../lib/flow/clock.ts';
import type { KeyValueStore } from '../../../../lib/storage/key-value-store.ts';
import { nameByPeople } from '../../records/kept-appearance.ts';
import { roomOfPerson, wasLastInRoom } from '../../records/last-in-room.ts';
import { removeRoomOwnerRecord } from '../../records/room-owner.ts';
import {
  listRoomRecords,
  loadSavedRoom,
  removeSavedRoom,
  roomHolders,
  type SavedRoom,
  writeSavedRoom,
} from '../../records/saved-room.ts';
import { joinReading, rememberRoom } from '../../records/saved-rooms.ts';
import { createPersonStore, type PersonStore } from '../../records/stores.ts';
import { type AccountKeys, createAccountKeys, type RoomKeys } from './account-keys.ts';
import type { BookmarkedRoom } from './bookmark-record.ts';

/**
 * What this device keeps of the rooms that follow an account. They stand apart from those of other people who use the device, who
 * see them only while this account acts here.
 */
export interface AccountRooms {
  /** The rooms that the account has on any device, and all others in the list of this one. Newest first. */
  list(): readonly SavedRoom[];
  /** The records that tell how far the account has read in the room. */
  recordsOf(roomId: string): PersonStore;
  /** Makes the record of this room the only one, because the account has joined it here. Gives that record. */
  claim(room: SavedRoom): SavedRoom;
  put(roomId: string, room: BookmarkedRoom, known: RoomKeys): void;
  drop(roomId: string): void;
  /** The keys of the account in its rooms, here and elsewhere. */
  readonly keys: AccountKeys;
}

export type AccountRoomsNeeds = {
  /** The records of all people who use the device. */
  readonly storage: KeyValueStore;
  /** The records in which rooms are opened now: the account's own, or those that all people here share. */
  readonly records: PersonStore;
  readonly pubkey: string;
  readonly clock: Clock;
  /** Removes what this device has of a room. */
  forgetRoomData(roomId: string): unknown;
};

export function createAccountRooms(needs: AccountRoomsNeeds): AccountRooms {
  const { storage, records, pubkey, clock } = needs;
  const own = createPersonStore(storage, pubkey);
  const keys = createAccountKeys({ records, pubkey, clock });

  return {
    list() {
      const followed = new Map(listRoomRecords(own).map((room) => [room.roomId, room]));
      const now = nowSeconds(clock);
      const here = listRoomRecords(records).map((saved) => {
        const other = saved.joinedAs === pubkey ? undefined : followed.get(saved.roomId);
        const room = roomOfPerson(records, pubkey, saved, { now, elsewhere: other });
        followed.delete(room.roomId);
        if (!other) return room;
        const { link, name = room.name, chatLabel = room.chatLabel, startsAt = room.startsAt } = other;
        // the account may have another link by now than the person who was in the room here
        return room.joinedAs
          ? { ...room, link, startsAt }
          : { ...joinReading(room, other), link, name, chatLabel, startsAt };
      });
      return [...here, ...followed.values()].sort((a, b) => b.openedAt - a.openedAt);
    },
    recordsOf(roomId) {
      const here = loadSavedRoom(records, roomId);
      return here && wasLastInRoom(records, pubkey, here, nowSeconds(clock)) ? records : own;
    },
    claim(room) {
      const { roomId } = room;
      // of a room that is new here, the link may tell an older name than the account
      const followed = loadSavedRoom(own, roomId);
      const name = nameByPeople(records, roomId) ?? followed?.name ?? room.name;
      const chatLabel = room.chatLabel ?? followed?.chatLabel;
      // a link does not tell when its room began
      const startsAt = followed?.startsAt ?? room.startsAt;
      const claimed = { ...joinReading(room, followed), name, chatLabel, startsAt };
      writeSavedRoom(records, claimed);
      // an account with records of its own has the very same one in either place
      if (!followed?.joinedAs) removeSavedRoom(own, roomId);
      return claimed;
    },
    put(roomId, room, known) {
      const keptIn = loadSavedRoom(records, roomId)?.joinedAs === pubkey ? records : own;
      const openedAt = Math.max(room.openedAt, loadSavedRoom(keptIn, roomId)?.openedAt ?? 0);
      const { link, chatLabel = '', endsAt = null, destruct = false, startsAt } = room;
      const name = nameByPeople(records, roomId) ?? room.name ?? null;
      const opened = { roomId, link, openedAt, name, chatLabel, endsAt, destruct };
      rememberRoom(keptIn, startsAt === undefined ? opened : { ...opened, startsAt });
      keys.join(roomId, room, known);
    },
    drop(roomId) {
      const here = loadSavedRoom(records, roomId);
      const holders = roomHolders(storage).get(roomId) ?? [];
      // where all people here share one list, another person may be in the room; an account's own list holds no one else's
      const isJoinedByAccount =
        (here?.joinedAs ?? pubkey) === pubkey || loadSavedRoom(own, roomId)?.joinedAs !== undefined;
      const isOwn = here ? isJoinedByAccount : holders.join() === pubkey;
      if (isOwn) {
        needs.forgetRoomData(roomId);
        return;
      }
      removeRoomOwnerRecord(records, roomId, pubkey);
      removeSavedRoom(own, roomId);
    },
    keys,
  };
}
