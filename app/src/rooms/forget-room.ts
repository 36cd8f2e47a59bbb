import { type Clock, nowSeconds } from '../../../lib/flow/clock.ts';
import type { KeyValueStore } from '../../../lib/storage/key-value-store.ts';
import type { RoomArchives } from '../archive/archive-streams.ts';
import { beginForgetting, endForgetting, unfinishedRooms } from '../records/forgotten-rooms.ts';
import { loadSavedRoom, removeSavedRoom, roomHolders } from '../records/saved-room.ts';
import { forgetSavedRoom } from '../records/saved-rooms.ts';
import { createPersonStore, type PersonStore } from '../records/stores.ts';
import type { RelayChoices } from '../relays/relay-choices.ts';
import { createDeletionMaterials, type DeletionMaterial } from '../tidy-up/deletion-material.ts';
import { gatherMaterial } from '../tidy-up/gather-material.ts';
import { pinRoom } from './list/pins.ts';

export type RoomForgetting = {
  /**
   * Removes everything that the person has of the room on this device. From the list it is gone when this returns; it resolves
   * when the rest is, and never rejects: the next start goes on with what failed.
   */
  forgetRoomData(roomId: string): Promise<void>;
  /** Another window has forgotten the room while this one may have had it open. */
  forgottenElsewhere(roomId: string): Promise<void>;
  /** Goes on where a program has ended in the middle. */
  goOn(): void;
};

export type RoomForgettingNeeds = {
  /** Of all who use the device. */
  readonly storage: KeyValueStore;
  /** In which the person's rooms are opened. */
  readonly records: PersonStore;
  /** As which account they act. */
  account(): string | null;
  readonly archives: Pick<RoomArchives, 'forgetRoom'>;
  readonly relays: Pick<RelayChoices, 'forgetRoom' | 'meetingRelays'>;
  readonly clock: Clock;
  /** Ends the room and its watch, where they are open in this window. */
  close(roomId: string): Promise<void>;
};

export function createRoomForgetting(needs: RoomForgettingNeeds): RoomForgetting {
  const { storage, records, archives, relays, clock, close } = needs;

  function forgetRecords(roomId: string): void {
    pinRoom(records, roomId, false);
    forgetSavedRoom(records, roomId);
  }

  /** Gives it back when the disk is full: then the room's own records have to make space first. */
  function keep(material: DeletionMaterial | null): DeletionMaterial | null {
    try {
      if (material) createDeletionMaterials(records).keep(material);
      return null;
    } catch (error) {
      console.warn('What deletes a room elsewhere could not be kept:', error);
      return material;
    }
  }

  /** The room may destroy itself one day, or has already: then this device deletes what it has written there, too. */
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

  async function forget(roomId: string, unkept: DeletionMaterial | null = null): Promise<void> {
    // first, so that nothing is kept any more for a room that is not in the list
    forgetRecords(roomId);
    keep(unkept);
    await close(roomId);
    // the person has opened its link again meanwhile
    if (loadSavedRoom(records, roomId)) return;
    // what it still wrote while it ended
    forgetRecords(roomId);
    if (!roomHolders(storage).has(roomId)) {
      relays.forgetRoom(roomId);
      await archives.forgetRoom(roomId);
    }
    endForgetting(records, roomId);
  }

  async function begin(roomId: string): Promise<void> {
    try {
      beginForgetting(records, roomId);
    } catch (error) {
      // the disk may be full, and this makes space there
      console.warn('That a room is being forgotten could not be kept:', error);
    }
    const unkept = keep(materialOf(roomId));
    const account = needs.account();
    // where everybody here shares a list, this one follows the account from elsewhere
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
        void orWarn(forget(roomId, keep(materialOf(roomId))));
      }
    },
  };
}
