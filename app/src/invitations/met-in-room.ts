import { indexMessages } from '../../../lib/chat/message-index.ts';
import { readLink } from '../../../lib/home-node/any-link.ts';
import { everybodyIn } from '../../../lib/session/people-view.ts';
import type { SessionPerson } from '../../../lib/session/session-options.ts';
import { labelPeople } from '../conversation/log/person-label.ts';
import type { MetInRoom } from '../people/pane/host.ts';
import { roomTitle } from '../records/saved-rooms.ts';
import type { RoomList } from '../rooms/list/room-list.ts';

export type MetInRoomNeeds = {
  readonly list: Pick<RoomList, 'rooms' | 'look'>;
  /** The person’s own key. */
  readonly own: string;
  /** The names that the person has for others. */
  readonly known: SessionPerson['known'];
};

/** What `other` calls themselves in a room of this person’s. Rooms to which others have only invited the person do not count. */
export function metInRoom({ list, own, known }: MetInRoomNeeds, other: string): MetInRoom | null {
  for (const room of list.rooms) {
    const live = room.invited ? null : list.look(room.roomId);
    const [present, seen, messages] = [live?.present() ?? [], live?.seenPeople?.() ?? [], live?.chat?.messages() ?? []];
    // strangers may send many invitations: who has written is at hand
    const isThere =
      [...present, ...seen].some(({ participant }) => participant === other) ||
      indexMessages(messages).byWriter.has(other);
    if (!isThere || readLink(room.link)?.policy?.members?.length === 2) continue;
    const people = everybodyIn([...seen, ...present], messages);
    const hasName = people.some(({ participant, name }) => participant === other && name !== null);
    if (hasName) {
      return { name: labelPeople(people, { participant: own }, known)(other), room: live?.name ?? roomTitle(room) };
    }
  }
  return null;
}
