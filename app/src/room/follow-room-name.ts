import { type RoomName, watchRoomName } from '../../../lib/chat/room-name.ts';
import type { Clock } from '../../../lib/flow/clock.ts';
import type { RoomSession } from '../../../lib/room/session/room-session.ts';
import type { KeyValueStore } from '../../../lib/storage/key-value-store.ts';
import { readRecord, writeRecord } from '../room-records/records.ts';
import { loadSavedRoom, writeSavedRoom } from '../room-records/saved-room.ts';
import type { RoomContext } from './state/room-context.ts';

export type FollowRoomNameNeeds = {
  readonly room: Pick<RoomContext, 'rename'>;
  readonly session: RoomSession;
  /** Of whoever is in the room. */
  readonly records: KeyValueStore;
  readonly clock: Clock;
  readonly random: () => number;
};

/** Calls the room what its people call it. A link keeps the name that the room had when it was made. Gives the end. */
export function followRoomName({ room, session, records, clock, random }: FollowRoomNameNeeds): () => void {
  const { roomId } = session;
  const key = `quendle.room-name.v1.${roomId}`;

  function take(change: RoomName): void {
    room.rename(change.name);
    try {
      writeRecord(records, key, change);
      const saved = loadSavedRoom(records, roomId);
      if (saved) writeSavedRoom(records, { ...saved, name: change.name });
    } catch (error) {
      console.warn('The room’s name could not be kept:', error);
    }
  }

  const kept = readRecord(records, key, (value) => value);
  const watch = watchRoomName(session, { clock, random, kept, onChange: take });
  const known = watch.current();
  if (known) room.rename(known.name);
  return watch.close;
}
