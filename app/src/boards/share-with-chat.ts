import { BOARD_LINKS } from '../../../lib/config/endpoints.ts';
import { linkInChat, type WebOrigin } from '../../../lib/links/own-links.ts';
import type { RoomSession } from '../../../lib/session/room-session.ts';
import { BOARDS_CHANNEL, MOST_BOARDS, type SharedBoard, sharedBoards, writeShare } from './shared-here.ts';

/** Puts a board among those of a chat, and says so there. Rejects with the sentence to show. */
export async function shareWithChat(
  session: Pick<RoomSession, 'channel' | 'chat'>,
  board: SharedBoard,
  origin: WebOrigin,
): Promise<void> {
  const text = writeShare(board);
  const [shared] = sharedBoards([{ text }]);
  if (!shared) throw new Error('The board invitation cannot be shared in this chat.');
  const { boardId, name, invitation } = shared;
  const channel = session.channel(BOARDS_CHANNEL);
  const known = sharedBoards(channel.messages());
  if (known.length >= MOST_BOARDS && !known.some((each) => each.boardId === boardId)) {
    throw new Error(`This chat already has ${MOST_BOARDS} shared boards.`);
  }
  await channel.send(text);
  const link = linkInChat(`${BOARD_LINKS}${new URL(invitation).hash}`, origin);
  await session.chat.send(`Shared board: ${name}\n${link}`);
}
