/*
 * Connects the projects of a person with the room list, the notifications and the boards. The
 * shared projects are built once from the parts of the page and of the person, and the other two
 * answer from them, so all three speak of the same projects and keys.
 */
import { roomsForBoards } from '../boards/host.ts';
import { waysIn } from '../joining/person-parts.ts';
import { projectKeys } from '../notifications/host.ts';
import { personNotifications } from '../notifications/person-parts.ts';
import { pageAround } from '../open/person-parts.ts';
import { knownPeople, peopleInbox } from '../people/page-parts.ts';
import { projectsInList } from '../rooms/host.ts';
import { projectFilterChips } from '../rooms/list/project-filter.ts';
import { listOfRooms, showRoom } from '../rooms/person-parts.ts';
import { createSharedProjects, type SharedProjects } from './shared-projects.ts';

export const sharedProjects = projectsInList.by((person): SharedProjects => {
  const page = pageAround.of(person);
  return createSharedProjects(person, page, {
    inbox: peopleInbox.of(page),
    known: knownPeople.of(page),
    rooms: () => listOfRooms.of(person).rooms,
    // Only people in the room that is shown and joined; without one the list is empty.
    people: () =>
      (page.stage.shown?.joined?.session.participants() ?? []).map(({ participant: pubkey, name, agent }) => {
        return { pubkey, name, isAgent: agent };
      }),
    openRoom: (room) => showRoom(person, room),
    notifications: personNotifications.of(person),
  });
});

/**
 * A room can be in several projects, and then gives several keys.
 */
export const keysOfProjects = projectKeys.by((person) => {
  const projects = sharedProjects.of(person);
  return (roomId) => projects.of(roomId).map(({ key }) => key);
});

export const roomsWithBoards = roomsForBoards.by((person) => ({
  // what others have put there is theirs to share
  rooms: () => listOfRooms.of(person).rooms.filter(({ invited }) => !invited),
  projectsOf(rooms) {
    const { inList } = sharedProjects.of(person);
    // The chips give names that tell projects of the same name apart, but their rooms are taken
    // from `inList` by key. A key that is not found there gives an empty set.
    return projectFilterChips(rooms, inList).map(({ key: id, name }) => {
      return { id, name, rooms: new Set(inList.find(({ key }) => key === id)?.rooms) };
    });
  },
  openSaved: (roomId) => waysIn.of(person).openSaved(roomId),
}));
