import { writersOf } from '../../../lib/chat/writers.ts';
import type { Person } from '../account/person.ts';
import { pageAround } from '../open/person-parts.ts';
import type { RoomList } from './list/room-list.ts';
import { drawings, listOfRooms } from './person-parts.ts';

/** What the person calls themselves in the rooms of their list, as one of them tells. */
function nameInRooms({ rooms, look }: Pick<RoomList, 'rooms' | 'look'>, pubkey: string): string | null {
  for (const { roomId } of rooms) {
    const { chat, present } = look(roomId) ?? {};
    const people = [...(present?.() ?? []), ...writersOf(chat?.messages() ?? [])];
    const name = people.find(({ participant }) => participant === pubkey)?.name;
    if (name) return name;
  }
  return null;
}

/** On a new device, a person is called as in the rooms that came with their account. A name that they type at a door stays. */
export function takeOwnName(person: Person): void {
  const { stage } = pageAround.of(person);
  const list = listOfRooms.of(person);
  const look = () => {
    const { pubkey, account } = person;
    // during a sign-out, the name would become that of the next person
    if (pubkey === null || account.remembered?.pubkey !== pubkey) return;
    if (person.name() === null && !stage.atDoor) person.rename(nameInRooms(list, pubkey), { isFound: true });
  };
  person.onClose(drawings.of(person).add(look));
}
