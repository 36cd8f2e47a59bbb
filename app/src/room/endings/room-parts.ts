import { part } from '../../../../lib/flow/parts.ts';
import type { OpenRoom } from '../../open/open-room.ts';
import { loadSavedRoom } from '../../records/saved-room.ts';
import { byId } from '../../shell/page-elements.ts';
import { waysIntoRoom } from '../host.ts';
import { endingOf } from './countdown.ts';
import { createEndRoom } from './end-room.tsx';
import { scheduleRoomEnd } from './end-timer.ts';
import { showRoomFuse } from './room-fuse.tsx';

/** Null for a room that was given no end. */
export const roomEnding = part('end of a room', (room: OpenRoom) => {
  const { access, person } = room;
  const ending = access && endingOf({ ...access, startsAt: loadSavedRoom(person.records, access.roomId)?.startsAt });
  if (ending) scheduleRoomEnd(room, ending);
  if (ending?.destruct) showRoomFuse(room, byId('roomLines'), ending);
  return ending;
});

/**
 * Gives null where the person has not the right to end the room for all members, and while the room goes over a relay of their
 * own, which takes no such word.
 */
export const endRoom = part('ending a room', (room: OpenRoom) => {
  const ending = createEndRoom(room, () => waysIntoRoom.of(room).endKeys());
  return () => (room.transport.ownRelay ? null : ending);
});

/** The room closes when the person signs in with another key than the one that they have there. */
export function endWithPerson(room: OpenRoom): void {
  const { person, page, session } = room;
  const { account } = person;
  const { participant } = session;
  const leave = () => void page.stage.close(room);
  // a person who is there as the remembered one may sign in as that one again
  const mayChange = () => !account.current && participant === account.remembered?.pubkey;
  room.onClose(account.whileInRoom(() => !mayChange()));
  room.onClose(account.onChange(() => account.current && account.current.pubkey !== participant && leave()));
  person.signal.addEventListener('abort', leave, { signal: room.signal });
}
