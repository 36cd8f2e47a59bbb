import { parseEpochInvitationLink } from '../../../../lib/room/invitations/epoch-invitation-link.ts';

/** To a board that the person has, or one of its cards. The path tells it from what other web pages have behind their "#". */
const OWN_BOARD = /^https:\/\/[^/?#@]+\/j\/plosket\/#\/b\/[\w-]+(?:\/c\/[\w-]+)?$/;

/** Whether a text is a whole link to a board. One that invites somebody may have any web address. */
export function isBoardLink(text: string): boolean {
  if (OWN_BOARD.test(text)) return true;
  try {
    parseEpochInvitationLink(text);
    return /^https?:/i.test(text);
  } catch {
    return false;
  }
}
