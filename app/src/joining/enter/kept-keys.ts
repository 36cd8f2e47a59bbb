import { type Clock, nowSeconds } from '../../../../lib/flow/clock.ts';
import { dateOfLastChange } from '../../../../lib/room/epochs/past-epochs.ts';
import type { KeptEpoch, KeptPeople } from '../../../../lib/session/session-options.ts';
import type { RoomArchives } from '../../archive/archive-streams.ts';
import type { ApprovedRooms, OwnerApproval } from '../../records/approved-rooms.ts';
import { readRoomEpochRecord, writeRoomEpochRecord } from '../../records/epoch-records.ts';
import { forgetLeftKeys, keepLeftKeys, readLeftKeys } from '../../records/left-keys.ts';
import { keepRoomPeople, readRoomPeople } from '../../records/room-people.ts';
import { clearRoomJoin } from '../../records/saved-rooms.ts';
import type { PersonStore } from '../../records/stores.ts';

export type KeptKeysNeeds = {
  readonly store: PersonStore;
  readonly clock: Clock;
  readonly approved: ApprovedRooms;
  readonly archives: Pick<RoomArchives, 'conversationsUnder'>;
};

/**
 * What this device remembers of a room's keys, and of the people who have them, for the next visit. `approval` is that of a room
 * whose owner lets people in.
 */
export function createKeptKeys(
  { store, clock, approved, archives }: KeptKeysNeeds,
  roomId: string,
  approval: OwnerApproval | undefined,
) {
  const epoch = approval?.epoch ?? readRoomEpochRecord(store, roomId);
  const hasMessages = (id: string) => archives.conversationsUnder(roomId, id).length > 0;

  return {
    epoch: epoch ? { ...epoch, left: readLeftKeys(store, roomId) } : undefined,
    people: () => readRoomPeople(store, roomId) ?? undefined,
    seen: (kept: KeptPeople): void => keepRoomPeople(store, roomId, kept),
    async moved({ left = [], ...kept }: KeptEpoch): Promise<void> {
      try {
        // first: the other record may have the only copy of a key, and drops it now
        keepLeftKeys(store, roomId, left, hasMessages);
      } finally {
        if (approval) await approved.moved(roomId, approval.participant, kept);
        else writeRoomEpochRecord(store, roomId, kept, dateOfLastChange(kept.past, nowSeconds(clock)));
      }
    },
    async removed(): Promise<void> {
      clearRoomJoin(store, roomId);
      if (!approval) return;
      await approved.removed(roomId, approval.participant);
      forgetLeftKeys(store, roomId);
    },
  };
}
