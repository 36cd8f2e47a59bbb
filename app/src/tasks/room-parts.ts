import { boardChats } from '../boards/person-parts.ts';
import type { OpenRoom } from '../open/open-room.ts';
import { knownPeople } from '../people/page-parts.ts';
import { roomControl } from '../room/control/room-parts.ts';
import { showChat, showMessage } from '../room/conversations/room-parts.ts';
import { tasksInRoom } from '../room/host.ts';
import { byId } from '../shell/page-elements.ts';
import { workInRooms } from './person-parts.ts';
import { followRoomTasks } from './room-tasks.tsx';

export const roomTasks = tasksInRoom.by((room) =>
  followRoomTasks(room, {
    element: byId('workAttention'),
    hosts: roomControl.of(room).hosts,
    blocked: knownPeople.of(room.page).inRooms,
  }),
);

/** The person's boards, and the list of tasks in all their rooms, lead to this room. */
export function tasksFromElsewhere(room: OpenRoom): void {
  const { person, session, signal } = room;
  const tasks = roomTasks.of(room);
  boardChats.of(person).entered({ room, openTasks: tasks.open, showChat: () => showChat(room) });
  workInRooms
    .of(person)
    .entered(session.roomId, { tasks, showMessage: (message) => void showMessage(room, message) }, signal);
}
