import { wipe } from '../../../../lib/crypto/bytes.ts';
import { type Clock, nowSeconds } from '../../../../lib/flow/clock.ts';
import type { RoomSession } from '../../../../lib/session/room-session.ts';
import { roomDeviceKey } from '../../records/device-records.ts';
import { loadSavedRoom } from '../../records/saved-room.ts';
import type { PersonStore } from '../../records/stores.ts';
import { createDraftStore, type DraftStore } from './draft-store.ts';

export type RoomDraftNeeds = {
  /** Of whoever is in the room. */
  readonly records: PersonStore;
  readonly clock: Clock;
};

/** Keeps what a person is writing in a room, for as long as this device keeps the room. */
export function openRoomDraft(
  { records, clock }: RoomDraftNeeds,
  session: Pick<RoomSession, 'roomId' | 'participant'>,
): DraftStore {
  const { roomId, participant } = session;
  const deviceSk = roomDeviceKey(records, roomId, nowSeconds(clock));
  try {
    return createDraftStore(records, { roomId, account: participant, deviceSk }, () => isKept(records, session));
  } finally {
    wipe(deviceSk);
  }
}

/** A room with an end leaves nothing behind. */
function isKept(records: PersonStore, { roomId, participant }: Pick<RoomSession, 'roomId' | 'participant'>): boolean {
  const room = loadSavedRoom(records, roomId);
  if (!room || room.keep === false || room.joinedAs !== participant) return false;
  return room.endedAt === undefined && room.endsAt === undefined && !room.destruct;
}
