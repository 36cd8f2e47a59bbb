import { isPrivateChat } from '../../../../lib/room/access/room-policy.ts';
import { setApart } from '../../../../lib/ui/set-apart.ts';
import type { OpenRoom } from '../../open/open-room.ts';

export type WaysOut = {
  /** The next visit begins at the door. */
  leave(roomId: string): void;
  /** For whoever wants nothing of theirs to stay behind. */
  tidyUp(): void;
};

export const WHAT_LEAVING_DOES = 'You stop getting its messages. You can come back with the link.';

/** Asks first. */
export async function leaveRoom(room: OpenRoom, { leave, tidyUp }: WaysOut): Promise<void> {
  const { page, session, title, access } = room;
  const question = {
    title: isPrivateChat(access?.policy, session.participant)
      ? 'Leave this private chat?'
      : `Leave ${setApart(title)}?`,
    message: WHAT_LEAVING_DOES,
    confirmLabel: 'Leave',
    danger: true,
    offer: 'Also ask relays and the file server to delete what I left',
  };
  const answer = await page.dialogs.chooseAction(question, room);
  if (answer === 'alternative') tidyUp();
  if (answer !== 'confirm') return;
  page.stage.close(room);
  leave(session.roomId);
}
