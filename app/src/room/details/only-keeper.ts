import { wipe } from '../../../../lib/crypto/bytes.ts';
import type { OpenRoom } from '../../open/open-room.ts';
import { roomOwnerKey } from '../../records/room-owner.ts';

type KeptRoom = Pick<OpenRoom, 'access' | 'session'> & { readonly person: Pick<OpenRoom['person'], 'records'> };

const ALONE = 'You look after this room from this device. If you lose it, nobody can remove people or end the room';

/**
 * What the maker of a room loses with this device, where no other device has the room's keys: the account brings them only where the link
 * lets everybody in. Null for all other members.
 */
export function onlyKeeperLine({ access, session, person }: KeptRoom): string | null {
  const { roomId, authority, invitation, policy, node } = access ?? {};
  if (!session.keepsRoom || !roomId || !authority || !invitation || invitation.persistent) return null;
  if (policy?.members || node) return null;
  const byAccount = roomOwnerKey(person.records, { roomId, authority }, session.participant);
  wipe(byAccount);
  if (byAccount) return null;
  return invitation.ownerApprovedRoom === undefined
    ? `${ALONE}, and nobody new can come in once everybody has been out for half a day.`
    : `${ALONE}, and no further device can be let in.`;
}
