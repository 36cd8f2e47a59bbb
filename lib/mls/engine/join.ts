import type { ClientState } from 'ts-mls';
import { toHex } from '../../crypto/bytes.ts';
import type { Group, Joining, SessionState } from './group.ts';
import { leavesOf } from './leaf.ts';
import { joinByWelcome } from './mls.ts';
import { placesOf } from './pending-commit.ts';
import { adminsOf } from './roles.ts';

/** Null unless it leads into the group of the invitation, where whoever invited is an admin. */
export async function joinWithWelcome(
  session: SessionState,
  { keyPackage, keys, inviterDevice }: Joining,
  envelope: Uint8Array,
): Promise<SessionState | null> {
  const state = await joinByWelcome(envelope, keyPackage, keys).catch(() => null);
  if (!state || toHex(state.groupContext.groupId) !== session.groupId) return null;
  const admins = adminsOf(state);
  const isInvitersGroup = [...leavesOf(state.ratchetTree).values()].some(
    ({ leafId, device }) => device === inviterDevice && admins.includes(leafId),
  );
  return isInvitersGroup ? { ...session, joining: null, group: await firstGroup(state) } : null;
}

export const firstGroup = async (state: ClientState): Promise<Group> => ({
  state,
  places: await placesOf(state),
  attempt: 0,
  isBehind: false,
  pending: null,
  texts: [],
  lastNumber: 0,
  welcomes: [],
  ended: [],
  seen: new Map(),
  invitations: [],
});
