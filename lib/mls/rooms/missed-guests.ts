import { isHexKey } from '../../check.ts';
import type { PersonaTransaction, PersonaView } from '../custody/types.ts';
import { createGroupNotes } from './group-notes.ts';
import type { MlsRoomRecord } from './room-record.ts';

/**
 * Guests whose invitation ran out before this device could send them their Welcome. The group has them as members, and they never come in:
 * an admin has to remove them and to invite them again.
 */
type MissedGuest = { readonly session: string; readonly leafId: string };

const MOST_MISSED = 256;
const notes = createGroupNotes<MissedGuest>('quendle.mls-missed-guests.v1', MOST_MISSED, {
  session: isHexKey,
  leafId: isHexKey,
});

/** Notes the guests whose Welcome was given up. */
export async function noteMissedGuests(turn: PersonaTransaction, session: string, leafIds: readonly string[]) {
  if (leafIds.length === 0) return;
  await notes.write(turn, [...(await notes.read(turn)), ...leafIds.map((leafId) => ({ session, leafId }))]);
}

/** The leaves of a group's missed guests, also of those whose Welcome still waits here. */
export async function missedGuestsIn(
  view: PersonaView,
  { session, packages = [], history }: MlsRoomRecord,
  now: number,
): Promise<readonly string[]> {
  const given = (await notes.read(view)).filter((each) => each.session === session);
  const waiting = packages.filter(({ expiresAt }) => expiresAt <= now);
  // the home server can have had a Welcome although its answer was lost
  const isHeard = (leafId: string) => history.some(({ leaf }) => leaf === leafId);
  return [...given, ...waiting].map(({ leafId }) => leafId).filter((leafId) => !isHeard(leafId));
}
