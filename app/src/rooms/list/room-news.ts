import type { News } from '../../conversation/news.ts';
import { createUnreadSearch } from '../../conversation/unread.ts';
import type { OpenRoom } from '../../open/open-room.ts';
import { loadSavedRoom } from '../../records/saved-room.ts';

/** What is new in a room's own conversation, by the same rule as in the list of rooms. */
export const roomNews =
  ({ session, access, person, guest }: OpenRoom) =>
  (): News => {
    const { roomId, participant, participants } = session;
    const read = loadSavedRoom(person.records, roomId) ?? { readAt: 0, readIds: [] };
    const search = createUnreadSearch({ participant, guest, name: person.name(session) }, access?.policy ?? undefined);
    return {
      // the member who made the room has missed nothing that was said before they came
      hasRead: read.readAt > 0 || access?.startedHere === true,
      first: (messages) => search(messages, participants(), read),
    };
  };
