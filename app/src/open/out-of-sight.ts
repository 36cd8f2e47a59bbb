import type { OpenRoom } from './open-room.ts';

/** Runs `end` each time that the person turns from the room to another one, or to another place of the program. */
export function whenOutOfSight(room: OpenRoom, end: () => void): void {
  const { stage, window } = room.page;
  stage.whileShown(room, (shown) => shown.onClose(end));
  const onPlace = ({ detail }: DocumentEventMap['shell:destination']) => detail.destination === 'chats' || end();
  window.document.addEventListener('shell:destination', onPlace, { signal: room.signal });
}
