import { lookOf } from '../../../../lib/room/name-look.ts';
import { everybodyIn, type NamedPerson } from '../../../../lib/session/people-view.ts';
import type { OpenRoom } from '../../open/open-room.ts';
import type { Guest } from './knocks.ts';

const THIS_ACCOUNT = 'This account was removed from this room.';

/**
 * Gives what a member should know of a guest who knocks: that they were removed from the room, or another one who bore their name.
 * Null for all others.
 */
export function removalsBefore({
  session,
  onClose,
}: Pick<OpenRoom, 'session' | 'onClose'>): (guest: Pick<Guest, 'account' | 'name'>) => string | null {
  /** The members who were here during this visit: some of them never write. */
  const seen = new Map<string, NamedPerson>();
  const note = (here: readonly NamedPerson[]) => {
    for (const { participant, name } of here) {
      seen.set(participant, { participant, name: name ?? seen.get(participant)?.name ?? null });
    }
  };
  note(session.participants());
  onClose(session.onChange(note));

  return ({ account, name }) => {
    if (account !== null && session.isRemoved(account)) return THIS_ACCOUNT;
    const look = lookOf(name ?? '');
    const isNamesake = (each: NamedPerson) =>
      session.isRemoved(each.participant) && lookOf(each.name ?? '').seen === look.seen;
    const isAny = look.text !== '' && everybodyIn([...seen.values()], session.chat.messages()).some(isNamesake);
    return isAny ? `Somebody called ${look.text} was removed from this room.` : null;
  };
}
