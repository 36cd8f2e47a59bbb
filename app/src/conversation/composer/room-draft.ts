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

/** Keeps what a person is writing in a room, or in a channel of it, for as long as this device keeps the room. */
export function openRoomDraft(
  { records, clock }: RoomDraftNeeds,
  session: Pick<RoomSession, 'roomId' | 'participant' | 'device'>,
  channel?: string,
): DraftStore {
  const { roomId, participant } = session;
  const deviceSk = roomDeviceKey(records, roomId, nowSeconds(clock), session.device);
  try {
    const place = { roomId, account: participant, deviceSk, ...(channel !== undefined && { channel }) };
    return createDraftStore(records, place, () => isKept(records, roomId, participant));
  } finally {
    wipe(deviceSk);
  }
}

/** A room with an end leaves nothing behind. */
function isKept(records: PersonStore, roomId: string, participant: string): boolean {
  const room = loadSavedRoom(records, roomId);
  if (!room || room.keep === false || room.joinedAs !== participant) return false;
  return room.endedAt === undefined && room.endsAt === undefined && !room.destruct;
}
