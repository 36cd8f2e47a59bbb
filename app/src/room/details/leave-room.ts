import type { OpenRoom } from '../../open/open-room.ts';
import { clearRoomJoin } from '../../records/saved-rooms.ts';

/** Asks first. The next visit begins at the door. */
export async function leaveRoom(room: OpenRoom): Promise<void> {
  const { page, person, session, title } = room;
  const question = {
    title: `Leave ${title}?`,
    message: 'You stop getting its messages. You can come back with the link.',
    confirmLabel: 'Leave',
    danger: true,
  };
  if (!(await page.dialogs.confirmInRoom(room, question))) return;
  page.stage.close(room);
  clearRoomJoin(person.records, session.roomId);
}
