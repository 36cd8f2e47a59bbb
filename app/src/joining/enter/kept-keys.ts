import { type Clock, nowSeconds } from '../../../../lib/flow/clock.ts';
import { deriveEpoch } from '../../../../lib/room/room-keys.ts';
import type { KeptEpoch, RoomExit } from '../../../../lib/session/session-options.ts';
import type { RoomArchives } from '../../archive/archive-streams.ts';
import type { ApprovedRooms, OwnerApproval } from '../../records/approved-rooms.ts';
import { readRoomEpochRecord, writeRoomEpochRecord } from '../../records/epoch-records.ts';
import { clearRoomJoin, endSavedRoom, markRoomSelfDestruct } from '../../records/saved-rooms.ts';
import type { PersonStore } from '../../records/stores.ts';

export type KeptKeysNeeds = {
  readonly store: PersonStore;
  readonly clock: Clock;
  readonly approved: ApprovedRooms;
  readonly archives: Pick<RoomArchives, 'forgetEpochs'>;
};

/** What this device remembers of a room's keys, for the next visit. `approval` is that of a room whose owner lets people in. */
export function createKeptKeys(
  { store, clock, approved, archives }: KeptKeysNeeds,
  roomId: string,
  approval: OwnerApproval | undefined,
) {
  const epoch = approval?.epoch ?? readRoomEpochRecord(store, roomId) ?? undefined;
  let known = epoch ? epochIds(epoch) : [];

  /** What was written under keys that are not kept any more, nobody can read. */
  async function clearArchive(kept: KeptEpoch): Promise<void> {
    const still = epochIds(kept);
    const gone = known.filter((id) => !still.includes(id));
    known = still;
    if (gone.length > 0) await archives.forgetEpochs(roomId, gone);
  }

  return {
    epoch,
    async moved(kept: KeptEpoch): Promise<void> {
      if (approval) await approved.moved(roomId, approval.participant, kept);
      else writeRoomEpochRecord(store, roomId, kept, nowSeconds(clock));
      clearArchive(kept).catch((error) => console.warn('Messages under old keys could not be removed:', error));
    },
    async removed(): Promise<void> {
      clearRoomJoin(store, roomId);
      if (approval) await approved.removed(roomId, approval.participant);
    },
    async closed({ destruct }: Pick<RoomExit, 'destruct'>): Promise<void> {
      if (destruct) markRoomSelfDestruct(store, roomId);
      endSavedRoom(store, roomId, nowSeconds(clock));
    },
  };
}

const epochIds = ({ epoch, secret, past }: KeptEpoch): readonly string[] =>
  [{ epoch, secret }, ...past].map((each) => deriveEpoch(each).id);
