import { type Clock, nowSeconds } from '../../../../lib/flow/clock.ts';
import { dateOfLastChange, type PresentScope } from '../../../../lib/room/epochs/past-epochs.ts';
import type { KeptEpoch, KeptPeople } from '../../../../lib/session/session-options.ts';
import type { RoomArchives } from '../../archive/archive-streams.ts';
import type { ApprovedRooms, OwnerApproval } from '../../records/approved-rooms.ts';
import { readRoomEpochRecord, writeRoomEpochRecord } from '../../records/epoch-records.ts';
import { keepMessageKeys, readMessageKeys } from '../../records/message-keys.ts';
import { keepRoomPeople, readRoomPeople } from '../../records/room-people.ts';
import { isAccessReplaced } from '../../records/rotated-rooms.ts';
import { clearRoomJoin } from '../../records/saved-rooms.ts';
import type { PersonStore } from '../../records/stores.ts';

export type KeptKeysNeeds = {
  /** Whether the person has the room in their list. */
  isListed(roomId: string): boolean;
  readonly store: PersonStore;
  readonly clock: Clock;
  readonly approved: ApprovedRooms;
  readonly archives: Pick<RoomArchives, 'keysInUse'>;
};

/**
 * What this device remembers of a room's keys, and of the people who have them, for the next visit. `approval` is that of a room
 * whose owner lets people in.
 */
export function createKeptKeys(
  { isListed, store, clock, approved, archives }: KeptKeysNeeds,
  roomId: string,
  approval: OwnerApproval | undefined,
) {
  const epoch = approval?.epoch ?? readRoomEpochRecord(store, roomId);
  const wasListed = isListed(roomId);

  /** Another window may have forgotten the room a moment ago, or ended the access to it. Nothing of it may come back then. */
  const isOver = () =>
    (wasListed && !isListed(roomId)) ||
    (approval !== undefined && isAccessReplaced(store, roomId, approval.participant));

  return {
    epoch: epoch ? { ...epoch, left: readMessageKeys(store, roomId) } : undefined,
    people: () => readRoomPeople(store, roomId) ?? undefined,
    seen(kept: KeptPeople): void {
      if (!isOver()) keepRoomPeople(store, roomId, kept);
    },
    inUse(key: PresentScope): void {
      if (!isOver()) keepMessageKeys(store, roomId, [key], () => true);
    },
    async moved({ left = [], ...kept }: KeptEpoch): Promise<void> {
      if (isOver()) return;
      const inUse = archives.keysInUse(roomId);
      try {
        // first: the other record may have the only copy of a key, and drops it now
        keepMessageKeys(store, roomId, left, (id) => inUse.has(id));
      } finally {
        if (approval) await approved.moved(roomId, approval.participant, kept);
        else writeRoomEpochRecord(store, roomId, kept, dateOfLastChange(kept.past, nowSeconds(clock)));
      }
    },
    async removed(): Promise<void> {
      clearRoomJoin(store, roomId);
      if (approval) await approved.removed(roomId, approval.participant);
    },
  };
}
