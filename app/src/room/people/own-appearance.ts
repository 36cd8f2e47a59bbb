import { everybodyIn } from '../../../../lib/session/people-view.ts';
import type { OpenRoom } from '../../open/open-room.ts';
import { bearsOwnName, isGuestIn, renameInRoom } from '../../records/name-in-room.ts';

/** As whom the person is in the room. `isGuest`: with a key that nobody knows from elsewhere. */
export function appearanceIn({ session, person }: OpenRoom): {
  readonly name: string | null;
  readonly isGuest: boolean;
} {
  const own = session.participants().find(({ participant }) => participant === session.participant);
  return { name: own?.name ?? null, isGuest: isGuestIn(person.records, session) };
}

/** The room sees the new name at once, and on later visits. */
export function renameOneself({ session, person, page }: OpenRoom, name: string): void {
  session.setDisplayName(name);
  if (bearsOwnName(person.records, person.pubkey, session)) person.rename(name);
  else renameInRoom(person.records, session, name, page.clock.nowMs());
}

/** A person is called as they have said last, on whichever of their devices that was. */
export function followOwnName(room: OpenRoom): void {
  const { session, person } = room;
  const { participant, participants, chat, seenPeople } = session;
  let shown = person.name(session);
  /** The name that another device of theirs has told, which is away now. */
  const toldBefore = () =>
    everybodyIn([], chat.messages(), seenPeople()).find((each) => each.participant === participant)?.name;
  function look(): void {
    const name = participants().find((each) => each.participant === participant)?.name ?? shown ?? toldBefore();
    if (!name || name === shown) return;
    shown = name;
    renameOneself(room, name);
  }
  room.onClose(session.onChange(look));
  look();
}
