import { readLink } from '../../../../lib/home-node/any-link.ts';
import { invitationAuthority } from '../../../../lib/room/invitations/invitation.ts';
import type { SavedRoom } from '../../records/saved-room.ts';
import type { PersonStore } from '../../records/stores.ts';
import { madeHere } from './keeper-key.ts';

/** Who can let this device into a room that its person has made on another one. */
export type LetsMakerIn = 'member' | 'maker';

/**
 * Tells it where the other device alone has the room's keys: the account brings them only where the link lets everybody in. Only the room's
 * own link in the list counts. Any member could write another one.
 */
export function whoLetsMakerIn(store: PersonStore, listed: readonly SavedRoom[], link: string): LetsMakerIn | null {
  const { invitation, policy } = readLink(link) ?? {};
  if (!invitation || invitation.persistent || policy?.members) return null;
  // a room without an end has a beginning only in the list of its maker
  const isOwn = (room: SavedRoom) => room.link === link && room.startsAt !== undefined && room.endsAt === undefined;
  if (!listed.some(isOwn) || madeHere(store, invitationAuthority(invitation))) return null;
  return invitation.ownerApprovedRoom === undefined ? 'member' : 'maker';
}
