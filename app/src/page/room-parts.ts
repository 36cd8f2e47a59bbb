import { openInvite } from '../joining/invite/invite-dialog.tsx';
import { answerGuests } from '../joining/letting-in/answer-guests.ts';
import { keepLinkWorking } from '../joining/link/keep-link-working.ts';
import type { WaysIn } from '../joining/ways-in.ts';
import type { OpenRoom } from '../open/open-room.ts';
import { encodeShareFragment } from '../open/share-fragment.ts';
import { createApprovedRooms } from '../records/approved-rooms.ts';
import { loadSavedRoom } from '../records/saved-room.ts';
import { roomBar } from '../room/bar/room-bar.tsx';
import { roomConversations } from '../room/conversations/room-conversations.ts';
import { createRoomDetails } from '../room/details/show-details.tsx';
import { endingOf } from '../room/endings/countdown.ts';
import { scheduleRoomEnd } from '../room/endings/end-timer.ts';
import { showRoomFuse } from '../room/endings/room-fuse.tsx';
import { roomNews } from '../rooms/list/room-news.ts';
import { byId } from './page-elements.ts';
import type { PageParts } from './page-parts.ts';
import type { PersonParts } from './person-parts.ts';

/** What menus can do with the room on screen. Each opens its dialog. */
export type RoomCommands = { search(): void; invite(): void };

export type RoomPartsNeeds = Pick<PageParts, 'composer' | 'conversation' | 'search' | 'files'> &
  Pick<PersonParts, 'list'> &
  Pick<WaysIn, 'replaceKey'> & {
    /** Invites into the room on screen. */
    invite(): void;
    offer(commands: RoomCommands | null): void;
  };

/** Everything that an open room has, on screen or not. A new subject adds a line. */
export function furnish(room: OpenRoom, needs: RoomPartsNeeds): void {
  const { person, page, access } = room;
  const { records } = person;
  const { stage, clock, lock, linkBase, window } = page;
  const { composer } = needs;

  const ending = access && endingOf({ ...access, startsAt: loadSavedRoom(records, access.roomId)?.startsAt });
  if (ending) scheduleRoomEnd(room, ending);
  if (ending?.destruct) showRoomFuse(room, byId('roomLines'), ending);
  // before the conversation comes on screen: in a room that is new here, the account may know what was read
  needs.list.entered(room);
  const conversations = roomConversations(room, { files: needs.files(room), composer, news: roomNews(room) });
  stage.whileShown(room, (shown) => needs.conversation.show(conversations.main, shown));
  answerGuests(room, { element: byId('knocks'), approved: createApprovedRooms({ store: records, clock, lock }) });
  keepLinkWorking(room);

  const commands = {
    search: needs.search.open,
    invite() {
      if (!access) return;
      const { invitation } = access;
      openInvite(window.document, room, { link: `${linkBase}#${encodeShareFragment(access)}`, invitation });
    },
  };
  stage.whileShown(room, (shown) => {
    needs.offer(commands);
    shown.onClose(() => needs.offer(null));
  });
  roomBar(room, byId('roomBar'), {
    ending,
    leave: () => stage.show(null),
    inRoom: { ...commands, details: createRoomDetails(room, needs) },
  });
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
