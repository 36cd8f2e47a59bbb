import type { ChatInvite, ChatMessage } from '../../../lib/chat/message.ts';
import { conversationKey, decryptNip44 } from '../../../lib/crypto/nip44.ts';
import { publicKeyOf } from '../../../lib/crypto/nostr-keys.ts';
import { parseRoomLink } from '../../../lib/room/links/room-link.ts';
import { everybodyIn } from '../../../lib/session/people-view.ts';
import { asTitle, labelsToDecide } from '../conversation/log/person-label.ts';
import type { OpenRoom } from '../open/open-room.ts';
import { noteChatAsGuest } from '../records/invited-people.ts';
import { keepGuestInChat, keptParticipantKey } from '../records/participant-key.ts';
import { quietTitle } from '../room/bar/who-line.ts';
import type { RoomConversations } from '../room/conversations/room-conversations.ts';
import type { RoomList } from '../rooms/list/room-list.ts';

export type ChatAsGuestNeeds = Pick<RoomConversations, 'note'> & { readonly list: Pick<RoomList, 'add'> };

/**
 * Puts a private chat in the list of rooms to which a member has invited the guest who the person was before they signed in. Only that
 * guest may enter, and no member is told that they have an account now: the device goes there when the person does, and not before.
 * Any other invitation does not count. The person would be in that room with their account, or have to ask with it to be let in.
 */
export function takeChatAsGuest(
  room: OpenRoom,
  { list, note }: ChatAsGuestNeeds,
  { participant: sender, name, sentAt }: ChatMessage,
  { room: chatId, link: sealed }: ChatInvite,
): void {
  const { session, person, guest } = room;
  const { records } = person;
  const { roomId, chat } = session;
  const guestSk = keptParticipantKey(records, roomId);
  if (!guest || !guestSk || publicKeyOf(guestSk) !== guest) return;
  const link = decryptNip44(sealed, conversationKey(guestSk, sender));
  const { invitation, policy } = parseRoomLink(link);
  const { members = [], quiet } = policy ?? {};
  const isForTwo = members.length === 2 && [guest, sender].every((each) => members.includes(each));
  if (!isForTwo || !invitation?.persistent) return;

  const everybody = everybodyIn(session.participants(), chat.messages(), session.seenPeople());
  const before = everybody.find(({ participant }) => participant === guest);
  keepGuestInChat(records, roomId, { roomId: chatId, name: before?.name ?? null });
  const called = labelsToDecide(session)(sender, name);
  const title = asTitle(called, sender);
  list.add({
    roomId: chatId,
    link,
    openedAt: sentAt,
    name: quiet ? quietTitle(title) : title,
    startsAt: sentAt,
  });
  noteChatAsGuest(records, roomId, chatId);
  note(`${called} started a private conversation with you. It is in your rooms.`, sentAt);
}
