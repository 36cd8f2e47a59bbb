import { lookOf } from '../../../../lib/room/name-look.ts';
import { everybodyIn, type NamedPerson } from '../../../../lib/session/people-view.ts';
import type { RoomSession } from '../../../../lib/session/room-session.ts';
import type { Guest } from './knocks.ts';

const THIS_ACCOUNT = 'This account was removed from this room for good. They can only come back under another one.';

/**
 * What a member should know of a guest who knocks: that they were removed from the room, or another one who bore their name. Null
 * for all others.
 */
export function removedBefore(
  { participants, chat, seenPeople, isRemoved }: RoomSession,
  { account, name }: Pick<Guest, 'account' | 'name'>,
): string | null {
  if (account !== null && isRemoved(account)) return THIS_ACCOUNT;
  const look = lookOf(name ?? '');
  const isNamesake = (each: NamedPerson) => isRemoved(each.participant) && lookOf(each.name ?? '').seen === look.seen;
  const isAny = look.text !== '' && everybodyIn(participants(), chat.messages(), seenPeople()).some(isNamesake);
  return isAny ? `Somebody called ${look.text} was removed from this room.` : null;
}
