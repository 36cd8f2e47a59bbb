/*
 * Hands calls and boards what they use of the room around them, so that neither has to import the
 * room's own parts.
 */
import { roomAroundBoard } from '../boards/host.ts';
import { roomBoard } from '../boards/room-parts.ts';
import { roomAroundCall } from '../calls/host.ts';
import { keyChecks } from './checks/room-parts.ts';
import { roomControl } from './control/room-parts.ts';
import { allConversations, showChat } from './conversations/room-parts.ts';
import { projectsOfRoom, tasksInRoom, waysIntoRoom } from './host.ts';
import { roomPhotos } from './people/room-parts.ts';

/* What an open room gives to subjects that it uses itself. */

export const aroundCall = roomAroundCall.by((room) => ({
  photos: roomPhotos.of(room),
  checks: keyChecks.of(room),
  sayToRoom: roomControl.of(room).sayToRoom,
  // This and the entries below look their part up when they are called, not when the call is set
  // up.
  note: (text, at) => allConversations.of(room).note(text, at),
  shown: () => allConversations.of(room).shown,
  invite: () => waysIntoRoom.of(room).invite,
  board: () => roomBoard.of(room),
  // With the title 'Garden' and the projects 'Shed' and 'Pond' this gives 'Garden · Shed · Pond';
  // without projects, the title alone.
  title: () => [room.title, ...projectsOfRoom.of(room).names].join(' · '),
}));

export const aroundBoard = roomAroundBoard.by((room) => ({
  showChat: () => showChat(room),
  assign: tasksInRoom.of(room).offerCard,
  invite: waysIntoRoom.of(room).invite,
}));
