import { loadSavedRoom } from '../records/saved-room.ts';
import { projectsOfRoom } from '../room/host.ts';
import { sharedProjects } from './person-parts.ts';

export const projectsOfThisRoom = projectsOfRoom.by((room) => {
  const { person, session } = room;
  const { roomId } = session;
  const projects = sharedProjects.of(person);
  return {
    get names() {
      return projects.of(roomId).map(({ name }) => name);
    },
    add() {
      const link = loadSavedRoom(person.records, roomId)?.link ?? room.link;
      projects.open({ roomId, link, title: room.title });
    },
  };
});
