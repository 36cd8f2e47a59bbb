import type { ClientState } from 'ts-mls';
import { toHex } from '../../crypto/bytes.ts';
import type { Group, Joining, SessionState } from './group.ts';
import { leavesOf } from './leaf.ts';
import { joinByWelcome } from './mls.ts';
import { placesOf } from './pending-commit.ts';
import { adminsOf } from './roles.ts';

/**
 * Opens a Welcome. Null unless it leads into the group of the invitation, and the inviter has sent it, as an admin there. Every member gets
 * to know the guest's package, and could make a group with it that looks the same.
 */
export async function joinWithWelcome(
  session: SessionState,
  { keyPackage, keys, inviterDevice }: Joining,
  envelope: Uint8Array,
): Promise<SessionState | null> {
  const joined = await joinByWelcome(envelope, keyPackage, keys).catch(() => null);
  if (!joined || toHex(joined.state.groupContext.groupId) !== session.groupId) return null;
  const { state, sender } = joined;
  const inviter = leavesOf(state.ratchetTree).get(sender);
  const isInvited = inviter?.device === inviterDevice && adminsOf(state).includes(inviter.leafId);
  return isInvited ? { ...session, joining: null, group: await firstGroup(state) } : null;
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
  heard: new Map(),
  left: [],
  split: null,
  seen: new Map(),
  invitations: [],
});
