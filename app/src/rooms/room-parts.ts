import { placeInList } from '../room/host.ts';
import { roomNews } from './list/room-news.ts';
import { listOfRooms } from './person-parts.ts';

export const placeOfRoom = placeInList.by((room) => {
  const list = listOfRooms.of(room.person);
  const { roomId } = room.session;
  return {
    appearance: list.entered(room),
    news: roomNews(room),
    reads: (shown, onRead) => list.reads(room, shown, onRead),
    get isPinned() {
      return list.isPinned(roomId);
    },
    pin: () => list.pin(roomId),
    onPinned: list.onPinned,
    leave: () => list.leave(roomId),
    tidyUp: (endRoom) => list.tidyUp(roomId, endRoom),
  };
});
