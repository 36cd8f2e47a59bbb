import type { RoomStorage } from '../../files/group-storage/room-storage.ts';
import type { OpenRoom } from '../../open/open-room.ts';
import type { ControlReaders } from '../control/read-control.ts';
import { followRoomRelays, type RoomRelays } from './room-relays.ts';
import { startRoomStorage } from './room-storage.ts';
import { createSayToRoom, repeatSigned } from './say-to-room.ts';

/** What holds in a room for everybody, because whoever keeps it says so. */
export type RoomFacts = {
  readonly storage: RoomStorage | null;
  readonly shareRelays: RoomRelays['share'];
  readonly readers: ControlReaders;
};

export function followRoomFacts(room: OpenRoom, renewLink: () => void): RoomFacts {
  const { authority = null } = room.access ?? {};
  // in a room that nobody keeps, nobody is to be believed
  if (authority === null) return { storage: null, shareRelays: null, readers: {} };
  const sayToRoom = createSayToRoom(room);
  const relays = followRoomRelays(room, { authority, sayToRoom, renewLink });
  const storage = startRoomStorage(room, { authority, sayToRoom });
  repeatSigned(room, sayToRoom, () => [relays.list, storage.list].filter((list) => list !== null));
  return { storage, shareRelays: relays.share, readers: { ...relays.readers, ...storage.readers } };
}
