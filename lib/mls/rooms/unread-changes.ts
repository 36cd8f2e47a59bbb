import { isHexKey } from '../../check.ts';
import type { PersonaTransaction, PersonaView } from '../custody/types.ts';
import type { GroupEvent, MlsSession } from '../engine/types.ts';
import { isCount } from './fields.ts';
import { peopleIn } from './former-members.ts';
import { createGroupNotes } from './group-notes.ts';

/**
 * A member with an altered program can make a change that one other member cannot read. The rest of the group follows it, and that member
 * goes on alone in the old epoch. These notes name the author of such a change for each group, until the device hears another person.
 */
type UnreadChange = {
  readonly session: string;
  /** The leaf of the change's author. */
  readonly leaf: string;
  readonly epoch: string;
};

/** As many as there can be groups. */
const MOST_CHANGES = 60;
const notes = createGroupNotes<UnreadChange>('quendle.mls-unread-changes.v1', MOST_CHANGES, {
  session: isHexKey,
  leaf: isHexKey,
  epoch: isCount,
});

/** The leaf of the member whose change this device could not read. Null when there is none, or others were heard since. */
export const unreadChangeIn = async (view: PersonaView, session: string): Promise<string | null> =>
  (await notes.read(view)).find((each) => each.session === session)?.leaf ?? null;

/** Notes what a step of the group means for this. */
export async function followUnreadChange(
  turn: PersonaTransaction,
  session: Pick<MlsSession, 'id' | 'members'>,
  events: readonly GroupEvent[],
): Promise<void> {
  const unread = events.find((event) => event.type === 'ChangeUnread');
  const heard = events.filter((event) => event.type === 'Message' || event.type === 'ChangeFollowed');
  if (!unread && heard.length === 0) return;
  const changes = await notes.read(turn);
  const known = changes.find((each) => each.session === session.id);
  if (!unread && !known) return;
  // the author can still write and make changes there, from any device, as if nothing had happened
  const people = await peopleIn(turn, session);
  const isOver = heard.some(
    ({ leafId, epoch }) => known && epoch >= BigInt(known.epoch) && people.get(leafId) !== people.get(known.leaf),
  );
  if (!unread && !isOver) return;
  const others = changes.filter((each) => each !== known);
  const next = unread ? [...others, { session: session.id, leaf: unread.leafId, epoch: String(unread.epoch) }] : others;
  await notes.write(turn, next);
}
