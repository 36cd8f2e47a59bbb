import { noteWhatIsRead } from '../../conversation/log/read-marks.ts';
import type { OpenRoom } from '../../open/open-room.ts';
import { unreadLate } from '../../records/late-messages.ts';
import { loadSavedRoom, type SavedRoom } from '../../records/saved-room.ts';
import type { PersonsRooms } from '../of-account/follow-account.ts';

export type NoteReadingNeeds = {
  /** What the conversation scrolls in. */
  readonly viewport: HTMLElement;
  readonly reading: Pick<PersonsRooms['reading'], 'read' | 'saw'>;
  /** Called with the room's record each time the person has read on. */
  onRead(saved: SavedRoom | null): void;
};

/** Notes how far the person reads a room's own conversation, as long as that is on screen. Gives the end. */
export function noteReadingOfRoom(
  { session, person, page }: OpenRoom,
  { viewport, reading, onRead }: NoteReadingNeeds,
): () => void {
  const { roomId, chat } = session;
  const load = () => loadSavedRoom(person.records, roomId);
  return noteWhatIsRead(chat, {
    viewport,
    clock: page.clock,
    attendance: page.attendance,
    onRead(at, ids) {
      reading.read(roomId, at, ids);
      onRead(load());
    },
    late: () => unreadLate(load() ?? {}),
    onSeen: (late) => reading.saw(roomId, late),
  });
}
