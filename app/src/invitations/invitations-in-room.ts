import type { ChatInvite, ChatMessage } from '../../../lib/chat/message.ts';
import { conversationKey, decryptNip44 } from '../../../lib/crypto/nip44.ts';
import { publicKeyOf } from '../../../lib/crypto/nostr-keys.ts';
import { sealingSigner } from '../account/sealing-signer.ts';
import { shortNpub } from '../account/short-npub.ts';
import type { OpenRoom } from '../open/open-room.ts';
import { keptParticipantKey } from '../records/participant-key.ts';
import { loadSavedRoom } from '../records/saved-room.ts';
import type { RoomConversations } from '../room/conversations/room-conversations.ts';
import type { RoomList } from '../rooms/list/room-list.ts';
import { buildInvitationRumor } from './chat-invitation.ts';
import type { PrivateChats } from './private-chats.ts';

export type InvitationsInRoomNeeds = Pick<RoomConversations, 'note'> & {
  readonly list: Pick<RoomList, 'add'>;
  /** Null for whoever is here by name alone: their private chats stand among their rooms. */
  readonly chats: PrivateChats | null;
};

/** Takes the private chats to which others in the room invite this person there. */
export function takeInvitationsInRoom(room: OpenRoom, { chats, list, note }: InvitationsInRoomNeeds): void {
  const { session, person, page } = room;
  const { records } = person;
  const { participant: me, chat, roomId } = session;
  /** One invitation each, while the room is open: nobody fills the list of rooms, or has the signer asked again and again. */
  const heard = new Set<string>();
  /** What a visitor has read, and forgotten since, does not come back. */
  const readAt = loadSavedRoom(records, roomId)?.readAt ?? 0;

  async function open(sender: string, sealed: string): Promise<string> {
    if (chats) return sealingSigner(me, { ...person, clock: page.clock }).decrypt(sender, sealed, room.current);
    const key = keptParticipantKey(records, roomId);
    if (!key || publicKeyOf(key) !== me) throw new Error('The key for it is on another device.');
    return decryptNip44(sealed, conversationKey(key, sender));
  }

  async function take({ participant: sender, name, sentAt }: ChatMessage, invite: ChatInvite): Promise<void> {
    const link = await open(sender, invite.link);
    const rumor = buildInvitationRumor({ sender, recipient: me, roomId: invite.room, link, sentAt });
    if (chats) {
      await chats.keep(rumor);
      return;
    }
    const called = name ?? shortNpub(sender);
    list.add({ roomId: invite.room, link, name: called, openedAt: sentAt, startsAt: sentAt });
    note(`${called} started a private conversation with you. It is in your rooms.`, sentAt);
  }

  const isSettled = ({ room: chatId }: ChatInvite, sentAt: number): boolean =>
    chats ? chats.knows(chatId) : sentAt <= readAt || loadSavedRoom(records, chatId) !== null;

  function hear(): void {
    for (const message of chat.messages().toReversed()) {
      const { invite, participant: sender, sentAt } = message;
      if (invite?.to !== me || sender === me || heard.has(sender) || isSettled(invite, sentAt)) continue;
      heard.add(sender);
      take(message, invite).catch((error) =>
        console.warn('An invitation to a private chat could not be taken:', error),
      );
    }
  }

  room.onClose(chat.onChange(hear));
  void (chats?.opened ?? Promise.resolve()).then(() => room.current() && hear());
}
