import { isHexKey } from '../../../../lib/check.ts';
import { type Clock, nowSeconds } from '../../../../lib/flow/clock.ts';
import type { KeyValueStore } from '../../../../lib/storage/key-value-store.ts';
import type { RoomArchives } from '../../archive/archive-streams.ts';
import type { Page } from '../../open/page.ts';
import { forgetRoomRelay } from '../../records/call-relay-records.ts';
import { beginForgetting, endForgetting, unfinishedRooms } from '../../records/forgotten-rooms.ts';
import { guestBefore } from '../../records/participant-key.ts';
import { unlessSealed } from '../../records/records.ts';
import { forgetCollections } from '../../records/room-collections.ts';
import { loadSavedRoom, removeSavedRoom, roomHolders } from '../../records/saved-room.ts';
import { forgetSavedRoom } from '../../records/saved-rooms.ts';
import { createPersonStore, type PersonStore, personStore } from '../../records/stores.ts';
import type { RelayChoices } from '../../relays/relay-choices.ts';
import { createDeletionMaterials, type DeletionMaterial } from '../../tidy-up/deletion-material.ts';
import { gatherMaterial } from '../../tidy-up/gather-material.ts';
import { pinRoom } from '../list/pins.ts';

export type RoomForgetting = {
  /**
   * Removes everything that the person has of the room on this device. From the list it is gone when this returns; it resolves
   * when the rest is, and never rejects: the next start goes on with what failed.
   */
  forgetRoomData(roomId: string): Promise<void>;
  /** Ends what this window still has of a room that another window has forgotten. */
  forgottenElsewhere(roomId: string): Promise<void>;
  /** Goes on with the rooms that were being forgotten when the program ended. */
  goOn(): void;
};

export type RoomForgettingNeeds = {
  /** The records of all people who use the device. */
  readonly storage: KeyValueStore;
  /** The records in which the person's rooms are opened. */
  readonly records: PersonStore;
  /** The account as which the person acts, or null. */
  account(): string | null;
  readonly archives: Pick<RoomArchives, 'forgetRoom'>;
  /** Forgets what grows with a room, such as its tasks, for one person who is in it on this device. */
  readonly collections: { forget(roomId: string, participant: string): Promise<void> };
  readonly relays: Pick<RelayChoices, 'forgetRoom' | 'meetingRelays'>;
  readonly clock: Clock;
  /** Ends the room and its watch, where they are open in this window. */
  close(roomId: string): Promise<void>;
};

type Write = () => unknown;

/**
 * The keys by which a person may have been in the room: that of their account, that of their time as a guest, and that of the
 * person whose other device has paired this one.
 */
export function participantsOf(records: PersonStore, roomId: string, account: string | null): readonly string[] {
  const joinedAs = unlessSealed(() => loadSavedRoom(records, roomId)?.joinedAs, undefined);
  return [account, joinedAs, guestBefore(records, roomId, '')].filter(isHexKey);
}

export function createRoomForgetting(needs: RoomForgettingNeeds): RoomForgetting {
  const { storage, records, archives, relays, clock, close } = needs;

  /** Gives the writes that the disk did not take: when it is full, the room's own records have to make space first. */
  const untaken = (writes: readonly Write[]): readonly Write[] =>
    writes.filter((write) => {
      try {
        write();
        return false;
      } catch (error) {
        console.warn('A full disk did not take all that is kept of a room that is forgotten:', error);
        return true;
      }
    });

  const keeping = (material: DeletionMaterial | null): Write => {
    return () => material && createDeletionMaterials(records).keep(material);
  };

  /** Gathers what deletes the person's own words elsewhere, should the room destroy itself one day. */
  function materialOf(roomId: string): DeletionMaterial | null {
    const relaysOf = (hints: readonly string[]) => relays.meetingRelays(roomId, hints);
    try {
      const material = gatherMaterial(records, roomId, nowSeconds(clock), relaysOf);
      return material?.visits.length ? material : null;
    } catch (error) {
      console.warn('What deletes a room elsewhere could not be read:', error);
      return null;
    }
  }

  async function forgetCollections(roomId: string, left: readonly string[]): Promise<void> {
    const holders = roomHolders(storage).get(roomId) ?? [];
    const stay = holders.flatMap((account) => participantsOf(personStore(storage, account), roomId, account));
    for (const each of new Set(left)) if (!stay.includes(each)) await needs.collections.forget(roomId, each);
  }

  async function forget(roomId: string, unkept: readonly Write[] = []): Promise<void> {
    const left = participantsOf(records, roomId, needs.account());
    // the record goes first, so that nothing is kept any more for a room that is not in the list
    forgetSavedRoom(records, roomId);
    untaken(unkept);
    await close(roomId);
    // the person may have opened the room's link again meanwhile
    if (loadSavedRoom(records, roomId)) return;
    // the room may still have written something while it ended
    forgetSavedRoom(records, roomId);
    await forgetCollections(roomId, left);
    if (!roomHolders(storage).has(roomId)) {
      relays.forgetRoom(roomId);
      await archives.forgetRoom(roomId);
    }
    const lists = [() => pinRoom(records, roomId, false), () => forgetRoomRelay(records, roomId)];
    if (untaken(lists).length === 0) endForgetting(records, roomId);
  }

  async function begin(roomId: string): Promise<void> {
    const unkept = untaken([() => beginForgetting(records, roomId), keeping(materialOf(roomId))]);
    const account = needs.account();
    // where all people here share a list, this one follows the account from elsewhere
    if (account) removeSavedRoom(createPersonStore(storage, account), roomId);
    await forget(roomId, unkept);
  }

  const orWarn = (forgetting: Promise<void>) =>
    forgetting.catch((error) => console.warn('What a room has left here could not all be removed:', error));

  return {
    forgetRoomData: (roomId) => orWarn(begin(roomId)),
    forgottenElsewhere: (roomId) => orWarn(forget(roomId)),
    goOn() {
      for (const roomId of unfinishedRooms(records)) {
        void orWarn(forget(roomId, untaken([keeping(materialOf(roomId))])));
      }
    },
  };
}

/**
 * Connects forgetting with this window. Gives how rooms are forgotten in the records of any person at this device. `close` ends a
 * room that is open here.
 */
export const forgettingInWindow =
  ({ storage, archives, largeRecords, keptFiles, nodes, clock, relays }: Page, close: RoomForgettingNeeds['close']) =>
  (records: PersonStore, account: RoomForgettingNeeds['account']): RoomForgetting =>
    createRoomForgetting({
      storage,
      records,
      account,
      archives: {
        async forgetRoom(roomId) {
          await archives.forgetRoom(roomId);
          await largeRecords.forgetAccount(roomId);
          await keptFiles.forget(roomId);
        },
      },
      collections: {
        async forget(roomId, participant) {
          await forgetCollections(largeRecords, roomId, participant);
          await nodes.forget(roomId, participant);
        },
      },
      relays: relays.choices,
      clock,
      close,
    });
