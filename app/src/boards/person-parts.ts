import { part } from '../../../lib/flow/parts.ts';
import type { Person } from '../account/person.ts';
import { messageBox } from '../conversation/page-parts.ts';
import { destinations, openSettings } from '../open/page-parts.ts';
import { pageAround } from '../open/person-parts.ts';
import { byId } from '../shell/page-elements.ts';
import { createBoardChats } from './board-chats.ts';
import { connectBoards } from './frame/connect-boards.tsx';
import { placeOfBoards, roomsForBoards } from './host.ts';

/** The rooms to which the person's own boards can belong. */
export const boardChats = part('chats of boards', (person: Person) => {
  const page = pageAround.of(person);
  const { rooms, projectsOf, openSaved } = roomsForBoards.of(person);
  return createBoardChats({
    clock: page.clock,
    rooms,
    projectsOf,
    openSaved,
    // whatever else is on screen gives way to the rooms, also a board in a window of its own
    showChats() {
      page.window.focus();
      destinations.of(page).showDestination('chats');
    },
    composer: messageBox.of(page),
  });
});

export const ownBoards = part('own boards', (person: Person) => {
  const page = pageAround.of(person);
  const { window, clock, network, showStatus } = page;
  return connectBoards(person, {
    place: byId('boards'),
    clock,
    network,
    chats: boardChats.of(person),
    say: showStatus,
    openAccount() {
      window.focus();
      void openSettings.of(page)('account');
    },
    showOwnBoards: () => placeOfBoards.of(person).showOwnBoards(),
    showTasks: () => placeOfBoards.of(person).showTasks(),
  });
});
