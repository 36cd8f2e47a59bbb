import { isHexKey } from '../../check.ts';
import type { PersonaTransaction, PersonaView } from '../custody/types.ts';
import type { GroupEvent, MlsSession } from '../engine/types.ts';
import { createGroupNotes } from './group-notes.ts';
import type { MlsRoomRecord } from './room-record.ts';

/** The people behind leaves that have left a group. Their messages stay, and the group itself no longer knows them. */

type FormerMember = { readonly session: string; readonly leafId: string; readonly identity: string };

const MOST_FORMER = 1024;
const notes = createGroupNotes<FormerMember>('quendle.mls-former-members.v1', MOST_FORMER, {
  session: isHexKey,
  leafId: isHexKey,
  identity: isHexKey,
});

/** Notes the members whom a step has taken out of a group. */
export async function noteFormerMembers(
  turn: PersonaTransaction,
  { session, history }: MlsRoomRecord,
  events: readonly GroupEvent[],
): Promise<void> {
  const removed = events.flatMap((event) =>
    event.type === 'MemberRemoved' ? [{ session, leafId: event.leafId, identity: event.identity }] : [],
  );
  // words of a former member may still be on their way, but not to a device that is out itself
  const isOut = events.some(({ type }) => type === 'Removed');
  const gone = isOut ? removed.filter(({ leafId }) => history.some(({ leaf }) => leaf === leafId)) : removed;
  if (gone.length === 0) return;
  const isGone = (former: FormerMember) =>
    former.session === session && gone.some(({ leafId }) => leafId === former.leafId);
  const kept = (await notes.read(turn)).filter((former) => !isGone(former));
  await notes.write(turn, [...kept, ...gone]);
}

/** The identities of those who have left a group, by leaf. */
export async function formerMembersOf(view: PersonaView, session: string): Promise<ReadonlyMap<string, string>> {
  const former = await notes.read(view);
  return new Map(former.flatMap((each) => (each.session === session ? [[each.leafId, each.identity]] : [])));
}

/** The identities of present and former members, by leaf. */
export const peopleIn = async (
  view: PersonaView,
  { id, members }: Pick<MlsSession, 'id' | 'members'>,
): Promise<ReadonlyMap<string, string>> =>
  new Map([
    ...(await formerMembersOf(view, id)),
    ...members.map(({ leafId, identity }) => [leafId, identity] as const),
  ]);
