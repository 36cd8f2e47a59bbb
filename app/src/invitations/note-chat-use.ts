import { nowSeconds } from '../../../lib/flow/clock.ts';
import type { OpenRoom } from '../open/open-room.ts';
import { otherInChat } from './chat-invitation.ts';
import type { PrivateChats } from './private-chats.ts';

/** Remembers that the two people of a private chat have been there: later that tells which of several rooms is theirs. */
export function noteChatUse({ session, access, page, onClose }: OpenRoom, chats: PrivateChats): void {
  const { participant: me, roomId, chat } = session;
  const peer = otherInChat({ policy: access?.policy ?? null }, me);
  if (!peer) return;
  const both = [me, peer] as const;

  function noteSight(): void {
    if (!session.participants().some(({ participant }) => participant === peer)) return;
    for (const who of both) chats.noteUse(roomId, who, nowSeconds(page.clock));
  }
  function noteWords(): void {
    for (const who of both) {
      const first = chat.messages().find(({ participant }) => participant === who);
      if (first) chats.noteUse(roomId, who, first.sentAt);
    }
  }
  onClose(session.onChange(noteSight));
  onClose(chat.onChange(noteWords));
  noteSight();
  noteWords();
}
