import type { ChatInvite, ChatMessage } from '../../../lib/chat/message.ts';
import { parseRoomLink } from '../../../lib/room/links/room-link.ts';
import { shortNpub } from '../account/short-npub.ts';
import type { OpenRoom } from '../open/open-room.ts';
import { loadSavedRoom } from '../records/saved-room.ts';
import { roomTitle } from '../records/saved-rooms.ts';
import type { RoomConversations } from '../room/conversations/room-conversations.ts';
import type { RoomList } from '../rooms/list/room-list.ts';
import { buildInvitationRumor, otherInChat } from './chat-invitation.ts';
import type { PrivateChats } from './private-chats.ts';
import { sealedLinks } from './sealed-link.ts';

export type InvitationsInRoomNeeds = Pick<RoomConversations, 'note'> & {
  readonly list: Pick<RoomList, 'add'>;
  /** Null for whoever is here by name alone: their private chats stand among their rooms. */
  readonly chats: PrivateChats | null;
};

const MOST_FROM_ONE = 8;

/** Takes the private chats and rooms to which others in the room invite this person there. */
export function takeInvitationsInRoom(room: OpenRoom, { chats, list, note }: InvitationsInRoomNeeds): void {
  const { session, person } = room;
  const { records } = person;
  const { participant: me, chat, roomId } = session;
  const links = sealedLinks(room);
  /** From each sender so many, while the room is open: nobody fills the list of rooms, or has the signer asked again and again. */
  const heard = new Map<string, ReadonlySet<string>>();
  /** What a visitor has read, and forgotten since, does not come back. */
  const readAt = loadSavedRoom(records, roomId)?.readAt ?? 0;

  async function take({ participant: sender, name, sentAt }: ChatMessage, invite: ChatInvite): Promise<void> {
    const link = await links.open(sender, invite.link);
    const { name: title, policy } = parseRoomLink(link);
    const isChat = otherInChat({ policy }, me) === sender;
    if (isChat && chats) {
      await chats.keep(buildInvitationRumor({ sender, recipient: me, roomId: invite.room, link, sentAt }));
      return;
    }
    const called = name ?? shortNpub(sender);
    const listed = isChat ? { name: called, startsAt: sentAt } : {};
    list.add({ roomId: invite.room, link, openedAt: sentAt, ...listed });
    const what = isChat ? 'started a private conversation with you' : `invited you to ${roomTitle({ name: title })}`;
    note(`${called} ${what}. It is in your rooms.`, sentAt);
  }

  function isNews(sender: string, { room: invitedTo }: ChatInvite): boolean {
    const before = heard.get(sender) ?? new Set();
    if (before.has(invitedTo) || before.size >= MOST_FROM_ONE) return false;
    heard.set(sender, new Set([...before, invitedTo]));
    return true;
  }

  const isSettled = ({ room: chatId }: ChatInvite, sentAt: number): boolean =>
    chats ? chats.knows(chatId) : sentAt <= readAt || loadSavedRoom(records, chatId) !== null;

  function hear(): void {
    for (const message of chat.messages().toReversed()) {
      const { invite, participant: sender, sentAt } = message;
      if (invite?.to !== me || sender === me || isSettled(invite, sentAt) || !isNews(sender, invite)) continue;
      take(message, invite).catch((error) =>
        console.warn('An invitation to a private chat could not be taken:', error),
      );
    }
  }

  room.onClose(chat.onChange(hear));
  void (chats?.opened ?? Promise.resolve()).then(() => room.current() && hear());
}
