import { canLetIn, type DelegationChain } from '../../../../lib/room/invitations/delegation.ts';
import type { OpenRoom } from '../../open/open-room.ts';
import type { LinkRights } from '../../open/room-context.ts';
import { keeperKey } from './keeper-key.ts';

/** With what a device answers those who ask to come in. */
export type Responder = { readonly responderSk: Uint8Array; readonly delegation: DelegationChain };

/** The right to answer with a room's invitation: the inviter's own, or one that came with being let in. */
export function responderOf({ inviterSk, delegate }: LinkRights, now: number): Responder | null {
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
