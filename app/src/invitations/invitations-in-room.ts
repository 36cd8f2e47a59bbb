import { type ChatInvite, type ChatMessage, messageKey, refOf } from '../../../lib/chat/message.ts';
import type { Seconds } from '../../../lib/flow/clock.ts';
import { parseLink } from '../../../lib/home-node/any-link.ts';
import { asTitle, labelsToDecide } from '../conversation/log/person-label.ts';
import { isOneself } from '../conversation/oneself.ts';
import type { OpenRoom } from '../open/open-room.ts';
import { chatsAsGuest } from '../records/invited-people.ts';
import { loadSavedRoom } from '../records/saved-room.ts';
import { roomTitle } from '../records/saved-rooms.ts';
import { quietTitle } from '../room/bar/who-line.ts';
import type { RoomConversations } from '../room/conversations/room-conversations.ts';
import type { RoomList } from '../rooms/list/room-list.ts';
import { takeChatAsGuest } from './chat-as-guest.ts';
import { buildInvitationRumor, otherInChat, otherInQuietChat } from './chat-invitation.ts';
import type { PrivateChats } from './private-chats.ts';
import { sealedLinks } from './sealed-link.ts';

export type InvitationsInRoomNeeds = Pick<RoomConversations, 'note'> & {
  readonly list: Pick<RoomList, 'rooms' | 'add'>;
  /** Whether the person has chosen to know that account. */
  isContact(pubkey: string): boolean;
  /** Null for whoever is here by name alone: their private chats stand among their rooms. */
  readonly chats: PrivateChats | null;
};

const MOST_FROM_ONE = 8;
/** Rooms in the list that only others have put there. People may invite under as many names as they like. */
const MOST_INVITED = 32;

/** Takes the private chats and rooms to which others in the room invite this person there. */
export function takeInvitationsInRoom(room: OpenRoom, { chats, list, note, isContact }: InvitationsInRoomNeeds): void {
  const { session, person, page } = room;
  const { records } = person;
  const { participant: me, chat, roomId } = session;
  const { guest } = room;
  const reader = { participant: me, guest };
  const links = sealedLinks(room);
  /** From each sender so many, while the room is open: nobody fills the list of rooms, or has the signer asked again and again. */
  const heard = new Map<string, ReadonlySet<string>>();
  /** Rooms to which strangers invite, until they stand in the list as it was read last. */
  const coming = new Set<string>();
  let isWaiting = false;
  /** Messages that bring nothing new: to find that out takes all records of rooms. */
  const settled = new Set<string>();
  /** What a visitor has read, and forgotten since, does not come back. */
  const readAt = loadSavedRoom(records, roomId)?.readAt ?? 0;

  async function take(message: ChatMessage, invite: ChatInvite): Promise<void> {
    if (invite.to === guest) return takeChatAsGuest(room, { list, note }, message, invite);
    const { participant: sender, name, sentAt } = message;
    const link = await links.open(sender, invite.link);
    const { name: title, policy } = parseLink(link);
    const isChat = otherInChat({ policy }, me) === sender;
    if (isChat && chats) {
      await chats.keep(buildInvitationRumor({ sender, recipient: me, roomId: invite.room, link, sentAt }));
      coming.delete(invite.room);
      return;
    }
    const called = labelsToDecide(session)(sender, name);
    const theirs = asTitle(called, sender);
    const isQuiet = otherInQuietChat(policy, me) === sender;
    const kind = isQuiet ? 'quiet' : isChat ? 'private' : null;
    const listed = kind ? { name: isQuiet ? quietTitle(theirs) : theirs, startsAt: sentAt } : {};
    list.add({ roomId: invite.room, link, openedAt: sentAt, ...listed });
    const what = kind ? `started a ${kind} conversation with you` : `invited you to ${roomTitle({ name: title })}`;
    note(`${called} ${what}. It is in your rooms.`, sentAt);
  }

  function hasHeard(sender: string, { room: invitedTo }: ChatInvite): boolean {
    const before = heard.get(sender);
    return before !== undefined && (before.has(invitedTo) || before.size >= MOST_FROM_ONE);
  }

  function isSettled({ room: chatId, to }: ChatInvite, sentAt: Seconds): boolean {
    if (chats && to === me) return chats.knows(chatId);
    const wasOffered = to === guest ? chatsAsGuest(records, roomId).includes(chatId) : sentAt <= readAt;
    return wasOffered || loadSavedRoom(records, chatId) !== null;
  }

  function placesLeft(): number {
    for (const { roomId } of list.rooms) coming.delete(roomId);
    return MOST_INVITED - coming.size - list.rooms.filter(({ invited }) => invited).length;
  }

  function hear(): void {
    let places = placesLeft();
    isWaiting = false;
    for (const message of chat.messages().toReversed()) {
      const { invite, participant: sender, sentAt } = message;
      if (!invite || !isOneself(reader, invite.to) || isOneself(reader, sender)) continue;
      const key = messageKey(refOf(message));
      if (settled.has(key) || hasHeard(sender, invite)) continue;
      const isStranger = !isContact(sender);
      if (isStranger && places <= 0) {
        isWaiting = true;
        continue;
      }
      if (isSettled(invite, sentAt)) {
        settled.add(key);
        continue;
      }
      heard.set(sender, new Set([...(heard.get(sender) ?? []), invite.room]));
      if (isStranger) {
        places--;
        coming.add(invite.room);
      }
      take(message, invite).catch((error) => {
        coming.delete(invite.room);
        console.warn('An invitation to a private chat could not be taken:', error);
      });
    }
  }

  room.onClose(chat.onChange(hear));
  room.onClose(page.seconds.listen(() => isWaiting && placesLeft() > 0 && hear()));
  void (chats?.opened ?? Promise.resolve()).then(() => room.current() && hear());
}
