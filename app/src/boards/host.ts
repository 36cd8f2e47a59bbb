import { offer } from '../../../lib/flow/parts.ts';
import type { Person } from '../account/person.ts';
import type { OpenRoom } from '../open/open-room.ts';
import type { BoardChatsNeeds } from './board-chats.ts';
import type { RoomBoardNeeds } from './room-board/room-board.ts';

/** What a room's board uses of the room around it. */
export const roomAroundBoard = offer<OpenRoom, Pick<RoomBoardNeeds, 'showChat' | 'assign' | 'invite'>>(
  'what a board uses of its room',
);

/** The rooms and projects to which the person's own boards can belong. */
export const roomsForBoards = offer<Person, Pick<BoardChatsNeeds, 'rooms' | 'projectsOf' | 'openSaved'>>(
  'rooms for boards',
);

/** Where the person's own boards stand, and their tasks by turns. */
export const placeOfBoards = offer<Person, { showOwnBoards(): void; showTasks(): void }>('place of own boards');
