import { nowSeconds, type Seconds } from '../../../../lib/flow/clock.ts';
import type { NodeRoomDescriptor } from '../../../../lib/home-node/descriptor.ts';
import type { NodeEnd } from '../../home-node/access-tracker.ts';
import type { NodeRoom } from '../../home-node/node-room.ts';
import { goOnWithEnding } from '../../home-node/own-ending.ts';
import type { RoomEnd } from '../../room/endings/room-ended.ts';

/** What it means for a room that its node lets this device in no more. Null when the person may ask anew. */
export function endAtNode(
  { room: roomId, existing, endsAt = 0 }: NodeRoomDescriptor,
  { state }: NodeEnd,
  now: Seconds,
): RoomEnd | null {
  if (state === 'reset') return null;
  const destruct = existing?.destruct ?? true;
  // only the clock here says so, and it may be wrong
  if (state === 'ended') return { roomId, how: 'time', at: endsAt, destruct };
  return { roomId, how: 'byKeeper', at: now, destruct };
}

/** The same for a room that is open here, or watched. The member who ended it gets the end that they wanted. */
export function endOfHome(home: NodeRoom, end: NodeEnd): RoomEnd | null {
  const over = endAtNode(home.node, end, nowSeconds(home.needs.requests.clock));
  const own =
    end.state === 'closed' ? goOnWithEnding(home, ({ operation }) => operation === end.closure.operation) : null;
  return over && own ? { ...over, how: 'byMe', destruct: own.destruct } : over;
}
