import { isHexKey } from '../../check.ts';
import { fromUtf8, toHex, utf8 } from '../../crypto/bytes.ts';
import type { PersonaTransaction, PersonaView } from '../custody/types.ts';
import type { GroupEvent } from '../engine/types.ts';
import { hasShape, listOf } from '../formats/shape.ts';
import type { MlsRoomRecord } from './room-record.ts';

/** The people behind leaves that have left a group. Their messages stay, and the group itself no longer knows them. */

type FormerMember = { readonly session: string; readonly leafId: string; readonly identity: string };

const FORMER_ID = toHex(utf8('quendle.mls-former-members.v1'));
const MOST_FORMER = 1024;
const isFormerList = listOf(MOST_FORMER, (value) =>
  hasShape(value, { session: isHexKey, leafId: isHexKey, identity: isHexKey }),
);

/** Notes the members whom a step has taken out of a group. The earliest notes give way. */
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
  const kept = (await readFormerMembers(turn)).filter((former) => !isGone(former));
  await turn.putVault(FORMER_ID, utf8(JSON.stringify([...kept, ...gone].slice(-MOST_FORMER))));
}

/** The identities of those who have left a group, by leaf. */
export async function formerMembersOf(view: PersonaView, session: string): Promise<ReadonlyMap<string, string>> {
  const former = await readFormerMembers(view);
  return new Map(former.flatMap((each) => (each.session === session ? [[each.leafId, each.identity]] : [])));
}

/** Only names hang on these notes: a group goes on without them. */
async function readFormerMembers(view: PersonaView): Promise<readonly FormerMember[]> {
  const bytes = await view.readVault(FORMER_ID);
  if (!bytes) return [];
  try {
    const former: unknown = JSON.parse(fromUtf8(bytes));
    return isFormerList(former) ? (former as FormerMember[]) : [];
  } catch {
    return [];
  }
}
