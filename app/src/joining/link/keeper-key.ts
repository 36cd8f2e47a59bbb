import { toHex } from '../../../../lib/crypto/bytes.ts';
import { readLink } from '../../../../lib/home-node/any-link.ts';
import { invitationAuthority } from '../../../../lib/room/invitations/invitation.ts';
import type { RoomLink } from '../../../../lib/room/links/room-link.ts';
import type { RoomAccess } from '../../open/room-context.ts';
import { isKeyOf, type OwnInvitation, ownInvitations } from '../../records/kept-admissions.ts';
import { isMadeBy } from '../../records/room-maker.ts';
import { roomOwnerKey } from '../../records/room-owner.ts';
import { loadKnownRoom } from '../../records/saved-room.ts';
import type { PersonStore } from '../../records/stores.ts';

/** The invitation to a room that this device made. A person who only names the same authority does not have its key. */
export const madeHere = (store: PersonStore, authority: string): OwnInvitation | undefined =>
  ownInvitations(store, authority).find(({ invitation }) => invitation.inviter === authority);

/** All that this device made to the room. Links to other rooms may name the same authority. */
export const ownInvitationsTo = (
  store: PersonStore,
  { invitation, secret }: Pick<RoomAccess, 'invitation' | 'secret'>,
): readonly OwnInvitation[] =>
  invitation
    ? ownInvitations(store, invitationAuthority(invitation)).filter((own) => toHex(own.roomSecret) === toHex(secret))
    : [];

/**
 * Whether the room is here with another keeper than the invitation says. Every member of a room can write such a link, and a
 * person who opened it would follow its writer from key to key.
 */
export function namesFalseKeeper(store: PersonStore, roomId: string, authority: string | null): boolean {
  const listed = readLink(loadKnownRoom(store, roomId)?.link ?? '')?.authority ?? null;
  return listed !== null && listed !== authority;
}

/**
 * Whether the room is here with other rules about who may be there. Links are not signed: without its list of members, this
 * device would let in and believe any guest who has the link.
 */
export function namesOtherPeople(store: PersonStore, roomId: string, { policy }: Pick<RoomLink, 'policy'>): boolean {
  const known = readLink(loadKnownRoom(store, roomId)?.link ?? '');
  return known !== null && JSON.stringify(known.policy) !== JSON.stringify(policy);
}

/** A copy of the key by which the person keeps the room: made here, or brought by their account. Null for other members. */
export function keeperKey(
  store: PersonStore,
  account: string,
  { roomId, authority, inviterSk }: Pick<RoomAccess, 'roomId' | 'authority' | 'inviterSk'>,
): Uint8Array | null {
  if (authority === null) return null;
  const byAccount = roomOwnerKey(store, { roomId, authority }, account);
  if (byAccount || !isMadeBy(store, roomId, account)) return byAccount;
  if (inviterSk && isKeyOf(inviterSk, authority)) return inviterSk.slice();
  return madeHere(store, authority)?.inviterSk ?? null;
}
