import type { Clock } from '../../flow/clock.ts';
import type { NostrEvent } from '../../nostr/event.ts';
import type { Transport } from '../../nostr/transport.ts';
import { ask } from '../asking/ask.ts';
import { KINDS } from '../kinds.ts';
import { decodePersistentInvitation, type GroupInvitation } from './group-invitation.ts';
import type { RoomInvitation } from './invitation.ts';
import { deriveInvitationId } from './invitation-keys.ts';
import { decodeInvitationRetirementNotice, type InvitationRetirement } from './retirement.ts';

/**
 * What the relays hold of a group link, for the program that keeps the link working. They may have lost either part, so a
 * missing one proves nothing.
 */
export type PublishedInvitation = {
  readonly retirement: InvitationRetirement | null;
  readonly newest: { readonly event: NostrEvent; readonly says: GroupInvitation } | null;
};

const LONGEST_WAIT_MS = 15_000;

export function findPublishedInvitation(
  invitation: RoomInvitation,
  { transport, clock }: { readonly transport: Pick<Transport, 'subscribe'>; readonly clock: Clock },
): Promise<PublishedInvitation> {
  const filter = {
    kinds: [KINDS.GROUP_INVITATION, KINDS.INVITATION_RETIREMENT],
    authors: [invitation.inviter],
    '#d': [deriveInvitationId(invitation)],
  };
  const patience = { clock, timeoutMs: LONGEST_WAIT_MS, tooLate: () => new Error('no relay told of the invitation') };
  return ask<PublishedInvitation>(patience, (wait) => {
    let newest: PublishedInvitation['newest'] = null;
    const take = (event: NostrEvent) => {
      const retirement = decodeInvitationRetirementNotice(event, invitation);
      if (retirement) return wait.answer({ retirement, newest: null });
      if (newest && newest.event.created_at >= event.created_at) return;
      const says = decodePersistentInvitation(event, invitation);
      if (says) newest = { event, says };
    };
    wait.subscribe(transport, [filter], take, () => wait.answer({ retirement: null, newest }));
  });
}
