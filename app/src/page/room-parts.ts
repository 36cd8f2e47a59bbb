import { openInvite } from '../joining/invite/invite-dialog.tsx';
import { answerGuests } from '../joining/letting-in/answer-guests.ts';
import { keepLinkWorking } from '../joining/link/keep-link-working.ts';
import type { WaysIn } from '../joining/ways-in.ts';
import type { RoomNotifications } from '../notifications/room-notifications.ts';
import type { OpenRoom } from '../open/open-room.ts';
import { encodeShareFragment } from '../open/share-fragment.ts';
import { createApprovedRooms } from '../records/approved-rooms.ts';
import { roomBar } from '../room/bar/room-bar.ts';
import { roomConversations } from '../room/conversations/room-conversations.ts';
import { createRoomDetails } from '../room/details/show-details.tsx';
import { byId } from './page-elements.ts';
import type { PageParts } from './page-parts.ts';
import type { PersonParts } from './person-parts.ts';

/** What menus can do with the room on screen. Each opens its dialog. */
export type RoomCommands = { search(): void; invite(): void; readonly notifications: RoomNotifications };

export type RoomPartsNeeds = Pick<PageParts, 'composer' | 'conversation' | 'search' | 'files'> &
  Pick<PersonParts, 'list' | 'notices' | 'notifications'> &
  Pick<WaysIn, 'replaceKey'> & {
    /** Invites into the room on screen. */
    invite(): void;
    offer(commands: RoomCommands | null): void;
  };

/** Everything that an open room has, on screen or not. A new subject adds a line. */
export function furnish(room: OpenRoom, needs: RoomPartsNeeds): void {
  const { person, page, access, session } = room;
  const { records } = person;
  const { stage, clock, lock, linkBase, window } = page;
  const { composer } = needs;

  const conversations = roomConversations(room, { files: needs.files(room), composer });
  stage.whileShown(room, (shown) => needs.conversation.show(conversations.main, shown));
  answerGuests(room, {
    element: byId('knocks'),
    approved: createApprovedRooms({ store: records, clock, lock }),
    knocked: (name) => needs.notices.knocked({ roomId: session.roomId, title: room.title }, name),
  });
  keepLinkWorking(room);

  const commands = {
    search: needs.search.open,
    notifications: needs.notifications.in(session.roomId),
    invite() {
      if (!access) return;
      const { invitation } = access;
      openInvite(window.document, room, { link: `${linkBase}#${encodeShareFragment(access)}`, invitation });
    },
  };
  stage.whileShown(room, (shown) => {
    needs.offer(commands);
    shown.onClose(needs.notifications.onChange(() => needs.offer(commands)));
    shown.onClose(() => needs.offer(null));
  });
  roomBar(room, byId('roomBar'), {
    ...commands,
    leave: () => stage.show(null),
    details: createRoomDetails(room, needs),
  });
  needs.list.entered(room);
  endWithPerson(room);
}

/** Whoever is in a room under another key than the one with which they sign in now cannot stay. */
function endWithPerson(room: OpenRoom): void {
  const { person, page, session } = room;
  const { account } = person;
  const { participant } = session;
  const leave = () => void page.stage.close(room);
  // whoever is in a room as the remembered person may sign in as that person again
  const mayChange = () => !account.current && participant === account.remembered?.pubkey;
  room.onClose(account.beforeEnd(() => (mayChange() ? null : 'Leave the room')));
  room.onClose(account.onChange(() => account.current && account.current.pubkey !== participant && leave()));
  person.signal.addEventListener('abort', leave, { signal: room.signal });
}
