import { placeOfBoards } from '../boards/host.ts';
import { waysIn } from '../joining/person-parts.ts';
import { destinations } from '../open/page-parts.ts';
import { pageAround } from '../open/person-parts.ts';
import { knownPeople } from '../people/page-parts.ts';
import { sharedProjects } from '../projects/person-parts.ts';
import { drawings, listOfRooms } from '../rooms/person-parts.ts';
import { byId } from '../shell/page-elements.ts';
import { connectWork } from './everywhere/connect-work.tsx';

/** What there is to do in all rooms of the person. */
export const workInRooms = placeOfBoards.by((person) => {
  const page = pageAround.of(person);
  const work = connectWork(person, page, {
    shell: byId('shell'),
    place: byId('work'),
    placeOfOwnBoards: byId('boards'),
    list: listOfRooms.of(person),
    blocked: knownPeople.of(page).inRooms,
    projects: sharedProjects.of(person),
    showDestination: destinations.of(page).showDestination,
    openSaved: waysIn.of(person).openSaved,
  });
  drawings.of(person).add(work.changed);
  return work;
});
