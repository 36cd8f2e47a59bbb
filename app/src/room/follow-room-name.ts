import { type RoomName, watchRoomName } from '../../../lib/chat/room-name.ts';
import type { Clock } from '../../../lib/flow/clock.ts';
import type { RoomSession } from '../../../lib/session/room-session.ts';
import type { RoomContext } from '../open/room-context.ts';
import { keepRoomName, keptRoomName } from '../records/kept-appearance.ts';
import type { PersonStore } from '../records/stores.ts';

export type FollowRoomNameNeeds = {
  readonly room: Pick<RoomContext, 'rename'>;
  readonly session: RoomSession;
  /** Of whoever is in the room. */
  readonly records: PersonStore;
  readonly clock: Clock;
  readonly random: () => number;
};

/** Calls the room what its people call it. A link keeps the name that the room had when it was made. Gives the end. */
export function followRoomName({ room, session, records, clock, random }: FollowRoomNameNeeds): () => void {
  const { roomId } = session;

  function take(change: RoomName): void {
    keepRoomName(records, roomId, change);
    room.rename(change.name);
  }

  const kept = keptRoomName(records, roomId);
  const watch = watchRoomName(session, { clock, random, kept, onChange: take });
  const known = watch.current();
  if (known) room.rename(known.name);
  return watch.close;
}
