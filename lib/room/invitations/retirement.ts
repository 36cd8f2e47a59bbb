import { isRecord } from '../../check.ts';
import { type NostrEvent, tagValue } from '../../nostr/event.ts';
import { verifyEventUncached } from '../../nostr/event-verifier.ts';
import { KINDS } from '../kinds.ts';
import type { RoomInvitation } from './invitation.ts';
import { deriveInvitationId } from './invitation-keys.ts';

/** The inviter's word that an invitation lets nobody in any more. */
export type InvitationRetirement = {
  /** The room itself has ended. Otherwise only its link was replaced. */
  readonly ended: boolean;
  /** The room's members delete it, too. */
  readonly destruct: boolean;
};

export const ROOM_ENDED_MESSAGE = 'this room was ended by the person who started it';

export function decodeInvitationRetirementNotice(
  event: NostrEvent,
  invitation: RoomInvitation,
): InvitationRetirement | null {
  if (event.kind !== KINDS.INVITATION_RETIREMENT || event.pubkey !== invitation.inviter) return null;
  if (tagValue(event, 'd') !== deriveInvitationId(invitation) || !verifyEventUncached(event)) return null;
  const notice = parse(event.content);
  if (!isRecord(notice) || notice.v !== 1) return null;
  const ended = notice.ended === true;
  return { ended, destruct: ended && notice.destruct === true };
}

export const retirementError = ({ ended }: InvitationRetirement): Error =>
  new Error(ended ? ROOM_ENDED_MESSAGE : 'this room invitation has been retired');

function parse(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return null;
  }
}
