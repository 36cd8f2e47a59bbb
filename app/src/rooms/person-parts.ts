import { createListeners } from '../../../lib/flow/listeners.ts';
import { part } from '../../../lib/flow/parts.ts';
import type { Person } from '../account/person.ts';
import { incomingCalls, lastRecording } from '../calls/person-parts.ts';
import { showRingElsewhere } from '../calls/ring/ring-elsewhere.ts';
import { messageBox } from '../conversation/page-parts.ts';
import { roomsAsked, waysIn } from '../joining/person-parts.ts';
import { createCodeEnding } from '../meeting-codes/end-old-codes.ts';
import { deliverNotices } from '../notifications/page-parts.ts';
import { countUnread, personNotices, personNotifications } from '../notifications/person-parts.ts';
import { destinations } from '../open/page-parts.ts';
import { pageAround } from '../open/person-parts.ts';
import { knownPeople, peopleOffers } from '../people/page-parts.ts';
import { keptRelays } from '../room/facts/person-parts.ts';
import { mayMoveFocus } from '../shell/focus-unasked.ts';
import { byId } from '../shell/page-elements.ts';
import { drawStart } from '../shell/start-view.tsx';
import { projectsInList } from './host.ts';
import { createRoomList } from './list/room-list.ts';

/** Puts a room on screen, whatever else was there. */
export const showRoom = (person: Person, { link, title }: { readonly link: string; readonly title: string }): void => {
  destinations.of(pageAround.of(person)).showDestination('chats');
  waysIn.of(person).open(link, title);
};

/** Hears of each drawing of the list, which follows all news of rooms. */
export const drawings = part('drawings of the list of rooms', (_person: Person) => createListeners('list of rooms'));

export const listOfRooms = part('list of rooms', (person: Person) => {
  const page = pageAround.of(person);
  const notices = personNotices.of(person);
  const composer = messageBox.of(page);
  const recording = lastRecording.of(person);
  const calls = incomingCalls.of(person);
  const count = countUnread.of(person);
  const drawn = drawings.of(person);
  const endOldCodes = createCodeEnding(page);
  let roomsBefore = 0;
  // the list watches rooms at once, and the relays of their links may be gone by now
  keptRelays.of(person);
  return createRoomList(person, page, {
    element: byId('rooms'),
    viewport: byId('chatViewport'),
    notifications: personNotifications.of(person),
    blocked: knownPeople.of(page).inRooms,
    willDestruct: notices.willDestruct,
    knocked: notices.knocked,
    forgetUnsent(roomId) {
      composer.forgetRoom(roomId);
      recording.forgetRoom(roomId);
      deliverNotices.of(page).takeBackRoom(roomId);
    },
    open(room) {
      showRoom(person, room);
      // the room may have been on screen all along
      if (page.stage.shown?.joined && mayMoveFocus(page.window.document)) composer.focus();
    },
    projects: projectsInList.of(person),
    asked: roomsAsked.of(person),
    onDrawn({ rooms, news, calls: heard, isOpen }) {
      drawn.tell();
      count(news);
      endOldCodes();
      notices.follow(news);
      calls.followOthers(heard, isOpen);
      // a private chat may have come, or gone
      if (rooms !== roomsBefore) peopleOffers.of(page).changed();
      roomsBefore = rooms;
      drawStart({ words: byId('startWords'), newRoom: byId('newRoom') }, rooms > 0);
    },
  });
});

/** Lets the person answer a call whose room is not in sight. */
export function ringElsewhere(person: Person): void {
  const page = pageAround.of(person);
  showRingElsewhere(person, {
    element: byId('callElsewhere'),
    incoming: incomingCalls.of(person),
    isPossible: 'RTCPeerConnection' in page.window,
    open(roomId) {
      destinations.of(page).showDestination('chats');
      waysIn.of(person).openSaved(roomId);
    },
  });
}
