import { isPrivateChat } from '../../../../lib/room/access/room-policy.ts';
import type { OpenRoom } from '../../open/open-room.ts';
import { leaveSavedRoom } from '../../records/saved-rooms.ts';

/** Asks first. The next visit begins at the door. `tidyUp` is for whoever wants nothing of theirs to stay behind. */
export async function leaveRoom(room: OpenRoom, tidyUp: () => void): Promise<void> {
  const { page, person, session, title, access } = room;
  const question = {
    title: isPrivateChat(access?.policy, session.participant) ? 'Leave this private chat?' : `Leave ${title}?`,
    message: 'You stop getting its messages. You can come back with the link.',
    confirmLabel: 'Leave',
    danger: true,
    offer: 'Also ask relays and the file server to delete what I left',
  };
  const answer = await page.dialogs.chooseAction(question, room);
  if (answer === 'alternative') tidyUp();
  if (answer !== 'confirm') return;
  page.stage.close(room);
  leaveSavedRoom(person.records, session.roomId);
}
