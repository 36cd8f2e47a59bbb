import { messageOf } from '../../../lib/message-of.ts';
import type { OpenRoom } from '../open/open-room.ts';
import type { CallScreenNeeds } from './call-screen.ts';
import type { RoomCall } from './room-call.ts';

/** Shows the call from the moment that this device is on one. Nobody else loads what draws it. */
export function openCallScreen(room: OpenRoom, call: RoomCall, needs: CallScreenNeeds): void {
  const stop = call.onChange(async () => {
    if (!call.own) return;
    stop();
    try {
      const { showCallScreen } = await import('./call-screen.ts');
      if (room.current()) showCallScreen(room, call, needs);
    } catch (error) {
      console.error('The call cannot be shown:', error);
      room.say({ kind: 'problem', text: `The call cannot be shown: ${messageOf(error)}` });
    }
  });
  room.onClose(stop);
}
