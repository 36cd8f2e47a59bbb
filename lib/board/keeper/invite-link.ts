import { parseEpochInvitationLink } from '../../session/kit.ts';
import type { BoardRecordBody } from '../record/check-record.ts';
import { linkWithin } from './invitation.ts';

/**
 * The link in force, as people are to have it. A board that has moved since then keeps its invitation: only the relays in the link are others,
 * as those that stood in it may have closed down.
 */
export function currentInviteLink({ invite, relays }: Pick<BoardRecordBody, 'invite' | 'relays'>): string {
  return linkWithin(invite.slice(0, invite.indexOf('#')), parseEpochInvitationLink(invite).invitation, relays);
}
