import { readLink } from '../../../../lib/home-node/any-link.ts';
import { invitationAuthority } from '../../../../lib/room/invitations/invitation.ts';
import type { SavedRoom } from '../../records/saved-room.ts';
import type { PersonStore } from '../../records/stores.ts';
import { madeHere } from './keeper-key.ts';

/**
 * Whether the person has made the room on another device of theirs, which alone has its keys: the account brings them only where the link
 * lets everybody in. Only the room's own link in the list counts. Any member could write another one.
 */
export function isMadeElsewhere(store: PersonStore, listed: readonly SavedRoom[], link: string): boolean {
  const { invitation, policy } = readLink(link) ?? {};
  if (!invitation || invitation.persistent || policy?.members) return false;
  // a room without an end has a beginning only in the list of its maker
  const isOwn = (room: SavedRoom) => room.link === link && room.startsAt !== undefined && room.endsAt === undefined;
  return listed.some(isOwn) && madeHere(store, invitationAuthority(invitation)) === undefined;
}
