import { isHexKey } from '../../check.ts';
import type { PersonaTransaction, PersonaView } from '../custody/types.ts';
import type { GroupEvent } from '../engine/types.ts';
import { isCount } from './fields.ts';
import { createGroupNotes } from './group-notes.ts';

/**
 * A member with an altered program can make a change that one other member cannot read. The rest of the group follows it, and that member
 * goes on alone in the old epoch. These notes name the author of such a change for each group, until the device hears another member.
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

/** Notes what a step of the group means for this. `hasFollowed`: the device has taken another member's change. */
export async function followUnreadChange(
  turn: PersonaTransaction,
  session: string,
  events: readonly GroupEvent[],
  hasFollowed: boolean,
): Promise<void> {
  const unread = events.find((event) => event.type === 'ChangeUnread');
  const texts = events.filter((event) => event.type === 'Message');
  if (!unread && !hasFollowed && texts.length === 0) return;
  const changes = await notes.read(turn);
  const known = changes.find((each) => each.session === session);
  // the author can still write there, as if nothing had happened
  const isHeard = texts.some(({ leafId, epoch }) => leafId !== known?.leaf && epoch >= BigInt(known?.epoch ?? 0));
  if (!unread && (!known || !(hasFollowed || isHeard))) return;
  const others = changes.filter((each) => each !== known);
  const next = unread ? [...others, { session, leaf: unread.leafId, epoch: String(unread.epoch) }] : others;
  await notes.write(turn, next);
}
