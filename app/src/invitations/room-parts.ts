import { openingOfChat } from '../calls/host.ts';
import { waysIn } from '../joining/person-parts.ts';
import type { OpenRoom } from '../open/open-room.ts';
import { knownPeople, peopleInbox, peopleOffers } from '../people/page-parts.ts';
import { roomControl } from '../room/control/room-parts.ts';
import { allConversations } from '../room/conversations/room-parts.ts';
import { meetingElsewhere } from '../room/host.ts';
import { listOfRooms } from '../rooms/person-parts.ts';
import { takeInvitationsInRoom } from './invitations-in-room.ts';
import { mayInviteToRoom, openInviteToRoom } from './invite-to-room.tsx';
import { privateMessages } from './message-privately.ts';
import { quietMessages } from './message-quietly.ts';
import { noteChatUse } from './note-chat-use.ts';
import { privateChats } from './person-parts.ts';
import { tellOfInvitation } from './tell-of-invitation.ts';

/** Null where the person is in the room by name alone: others would learn of their account. */
const chatsOfAccount = ({ person, session }: OpenRoom) =>
  person.pubkey === session.participant ? privateChats.of(person).current : null;

/** For a room that is a private chat itself. */
export const followPrivateChat = openingOfChat.by((room) => {
  const chats = privateChats.of(room.person).current;
  if (!chats) return { isOpened: true, onChange: () => () => {} };
  noteChatUse(room, chats);
  tellOfInvitation(room, chats, allConversations.of(room).note);
  return {
    get isOpened() {
      return chats.sentTo(room.session.roomId) === null;
    },
    onChange: chats.onChange,
  };
});

export function invitationsInRoom(room: OpenRoom): void {
  takeInvitationsInRoom(room, {
    chats: chatsOfAccount(room),
    list: listOfRooms.of(room.person),
    note: allConversations.of(room).note,
    isContact: knownPeople.of(room.page).isContact,
  });
}

export const meetingPeopleOfRoom = meetingElsewhere.by((room) => {
  const { person, page, session } = room;
  const { isBlocked } = knownPeople.of(page);
  const list = listOfRooms.of(person);
  const inbox = peopleInbox.of(page);
  const conversations = allConversations.of(room);
  const { keeper } = roomControl.of(room);
  const inviting = { list, conversations, isBlocked };
  return {
    messagePrivately: privateMessages(room, {
      chats: chatsOfAccount(room),
      offers: peopleOffers.of(page),
      directory: inbox.directory,
      invite: conversations.invite,
      isBlocked,
    }),
    messageQuietly: quietMessages(room, {
      list,
      ways: waysIn.of(person),
      inbox,
      conversations,
      isBlocked,
      isAdmin: () => keeper.admins.includes(session.participant),
    }),
    inviteToRoom: (writer) =>
      mayInviteToRoom(room, writer.participant) ? () => openInviteToRoom(room, inviting, writer) : null,
    chooseRoomFor: (participant, name) => openInviteToRoom(room, inviting, { participant, name }),
  };
});
