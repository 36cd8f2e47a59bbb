import type { RoomCall } from '../../calls/room-call.ts';
import type { OpenRoom } from '../../open/open-room.ts';
import { MAIN_CONVERSATION } from '../conversations/room-conversations.ts';
import { drawRoomBar, type RoomBarActions } from './bar-view.tsx';
import { whoLine } from './who-line.ts';

/** Says over the conversation which room it is and who is there, while the room is on screen. */
export function roomBar(
  room: OpenRoom,
  element: HTMLElement,
  call: RoomCall,
  actions: Omit<RoomBarActions, 'call'>,
): void {
  const { session, transport, page } = room;
  page.stage.whileShown(room, (shown) => {
    function draw(): void {
      const who = transport.connected
        ? whoLine(MAIN_CONVERSATION, session.participants())
        : 'Connecting to the room’s relays…';
      const { action, isStarting, press } = call;
      drawRoomBar(element, { title: room.title, who, action, isStarting }, { ...actions, call: press });
    }
    for (const end of [call.onChange(draw), room.on('title', draw), transport.onConnection(draw)]) shown.onClose(end);
    draw();
  });
}
