import type { OpenRoom } from '../../open/open-room.ts';
import type { RoomEnding } from './countdown.ts';
import { createRoomEnded } from './room-ended.ts';

/** Nobody writes in a room once its time is over: relays would forget at once what they say. */
export function scheduleRoomEnd({ session, person, page, onClose }: OpenRoom, { endsAt, destruct }: RoomEnding): void {
  const ended = createRoomEnded({ ...page, person });
  const end = { roomId: session.roomId, how: 'time', at: endsAt, destruct } as const;
  onClose(page.seconds.listen((now) => now >= endsAt && ended(end)));
}
