import { part } from '../../../lib/flow/parts.ts';
import { messageBox } from '../conversation/page-parts.ts';
import { roomFiles } from '../files/room-parts.ts';
import type { OpenRoom } from '../open/open-room.ts';
import { byId } from '../shell/page-elements.ts';
import { placeOfBoards, roomAroundBoard } from './host.ts';
import { showBoardsInChat } from './panel/boards-in-chat.tsx';
import { ownBoards } from './person-parts.ts';
import { followRoomBoard } from './room-board/room-board.ts';

export const roomBoard = part('board of a room', (room: OpenRoom) => {
  const { showChat, assign, invite } = roomAroundBoard.of(room);
  return followRoomBoard(room, {
    place: byId('roomBoard'),
    files: roomFiles.of(room),
    composer: messageBox.of(room.page),
    showChat,
    assign,
    invite,
    showOwnBoards: () => placeOfBoards.of(room.person).showOwnBoards(),
  });
});

/** The person's own that belong to the room, and those that were shared there. */
export function boardsInChat(room: OpenRoom): void {
  const { person } = room;
  showBoardsInChat(room, {
    element: byId('roomBoards'),
    open(link) {
      placeOfBoards.of(person).showOwnBoards();
      ownBoards.of(person).open(link);
    },
  });
}
