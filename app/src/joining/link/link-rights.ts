import type { Seconds } from '../../../../lib/flow/clock.ts';
import { readLink } from '../../../../lib/home-node/any-link.ts';
import { canLetIn, type DelegationChain } from '../../../../lib/room/invitations/delegation.ts';
import { deriveInvitationId } from '../../../../lib/room/invitations/invitation-keys.ts';
import type { RoomEndKeys } from '../../../../lib/session/keeper/end-notices.ts';
import type { OpenRoom } from '../../open/open-room.ts';
import type { LinkRights } from '../../open/room-context.ts';
import type { KeyedLink } from '../../records/kept-admissions.ts';
import { keeperKey, ownInvitationsTo } from './keeper-key.ts';

/** The keys with which a device answers guests who ask to come in. */
export type Responder = { readonly responderSk: Uint8Array; readonly delegation: DelegationChain };

/** The right to answer with a room's invitation: the inviter's own, or one that came with being let in. */
export function responderOf({ inviterSk, delegate }: LinkRights, now: Seconds): Responder | null {
  if (inviterSk) return { responderSk: inviterSk, delegation: [] };
  // a delegate without a chain has lost the right: the link was retired
  return delegate && delegate.chain.length > 0 && canLetIn(delegate.chain, now)
    ? { responderSk: delegate.delegateSk, delegation: delegate.chain }
    : null;
}

/** A copy of the key that signs for the room's link, so that it can be ended. Null where another device has it. */
export function linkKey({ access, person, session }: OpenRoom): Uint8Array | null {
  if (!access?.invitation) return null;
  if (access.inviterSk) return access.inviterSk.slice();
  const { authority } = access.invitation;
  return authority === undefined ? keeperKey(person.records, session.participant, access) : null;
}

/** What this device can end: the room's link, and all others that it has made. Null where another device has the link's key. */
export function linksToEnd(room: OpenRoom): readonly KeyedLink[] | null {
  const { access, person } = room;
  const inviterSk = linkKey(room);
  if (!access?.invitation || !inviterSk) return null;
  const { invitation } = access;
  const id = deriveInvitationId(invitation);
  const others = ownInvitationsTo(person.records, access).filter((each) => deriveInvitationId(each.invitation) !== id);
  return [{ invitation, inviterSk }, ...others];
}

/**
 * The keys that end the room. The key by which the person keeps it is enough, also for a link that another member made. Null for
 * members who do not keep the room.
 */
export function keysToEndRoom(room: OpenRoom): RoomEndKeys | null {
  const { access, person, session, home } = room;
  const authoritySk = access && keeperKey(person.records, session.participant, access);
  if (!authoritySk) return null;
  // one that has moved to a node had its links before
  const invitation = access.invitation ?? readLink(home?.room.movedFrom ?? '')?.invitation ?? null;
  return { authoritySk, links: linksToEnd(room) ?? ownInvitationsTo(person.records, { ...access, invitation }) };
}
