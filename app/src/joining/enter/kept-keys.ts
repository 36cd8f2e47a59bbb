import { type Clock, nowSeconds } from '../../../../lib/flow/clock.ts';
import { dateOfLastChange } from '../../../../lib/room/epochs/past-epochs.ts';
import { deriveEpoch, type EpochKey } from '../../../../lib/room/room-keys.ts';
import type { KeptEpoch, KeptPeople } from '../../../../lib/session/session-options.ts';
import type { RoomArchives } from '../../archive/archive-streams.ts';
import type { ApprovedRooms, OwnerApproval } from '../../records/approved-rooms.ts';
import { readRoomEpochRecord, writeRoomEpochRecord } from '../../records/epoch-records.ts';
import { keepRoomPeople, readRoomPeople } from '../../records/room-people.ts';
import { clearRoomJoin } from '../../records/saved-rooms.ts';
import type { PersonStore } from '../../records/stores.ts';

export type KeptKeysNeeds = {
  readonly store: PersonStore;
  readonly clock: Clock;
  readonly approved: ApprovedRooms;
  readonly archives: Pick<RoomArchives, 'forgetEpochs'>;
};

type KeyName = Pick<EpochKey, 'epoch' | 'id'>;

/**
 * What this device remembers of a room's keys, and of the people who have them, for the next visit. `approval` is that of a room
 * whose owner lets people in.
 */
export function createKeptKeys(
  { store, clock, approved, archives }: KeptKeysNeeds,
  roomId: string,
  approval: OwnerApproval | undefined,
) {
  const epoch = approval?.epoch ?? readRoomEpochRecord(store, roomId) ?? undefined;
  let known = epoch ? keysOf(epoch) : [];

  /**
   * Messages under keys that are not kept any more cannot be read. One that lost to another of the same number is not
   * kept either, but the change that brought it is in the archive, and opens it again.
   */
  async function clearArchive(kept: KeptEpoch): Promise<void> {
    const still = keysOf(kept);
    const isGone = (key: KeyName) => !still.some((each) => each.epoch === key.epoch);
    const gone = known.filter(isGone).map(({ id }) => id);
    known = [...still, ...known.filter((key) => !isGone(key) && !still.some(({ id }) => id === key.id))];
    if (gone.length > 0) await archives.forgetEpochs(roomId, gone);
  }

  return {
    epoch,
    people: () => readRoomPeople(store, roomId) ?? undefined,
    seen: (kept: KeptPeople): void => keepRoomPeople(store, roomId, kept),
    async moved(kept: KeptEpoch): Promise<void> {
      if (approval) await approved.moved(roomId, approval.participant, kept);
      else writeRoomEpochRecord(store, roomId, kept, dateOfLastChange(kept.past, nowSeconds(clock)));
      clearArchive(kept).catch((error) => console.warn('Messages under old keys could not be removed:', error));
    },
    async removed(): Promise<void> {
      clearRoomJoin(store, roomId);
      if (approval) await approved.removed(roomId, approval.participant);
    },
  };
}

const keysOf = ({ epoch, secret, past }: KeptEpoch): readonly KeyName[] =>
  [{ epoch, secret }, ...past].map((each) => ({ epoch: each.epoch, id: deriveEpoch(each).id }));
