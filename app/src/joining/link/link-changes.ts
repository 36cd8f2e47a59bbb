import type { RoomInvitation } from '../../../../lib/room/invitations/invitation.ts';
import { deriveInvitationId } from '../../../../lib/room/invitations/invitation-keys.ts';
import type { InvitationRetirement } from '../../../../lib/room/invitations/retirement.ts';
import type { OpenRoom } from '../../open/open-room.ts';
import { endLettingIn } from '../../records/kept-admissions.ts';
import { makeRoomPersistent } from './keep-room-open.ts';
import { makeOwnLink } from './own-link.ts';
import { rotateRoomLink } from './replace-link.ts';

const CHANGES = { own: makeOwnLink, replace: rotateRoomLink, keepOpen: makeRoomPersistent } as const;

export type LinkChange = keyof typeof CHANGES;

/** What becomes of an open room's link, by this person's hand or another member's. */
export interface LinkChanges {
  /** Gives what the person reads then. */
  make(change: LinkChange): Promise<string>;
  /** Notes that an invitation lets no guest in any more. `isNews`: it was said only just now, so that the person reads it. */
  retired(invitation: RoomInvitation, retirement: InvitationRetirement, isNews?: boolean): void;
}

const REPLACED =
  'Whoever made this link has replaced it, so it no longer lets anybody new in. They can give you the new one. The room itself carries on as it was.';
const ENDED = 'This room has ended. Its invite link no longer works.';

export function createLinkChanges(room: OpenRoom): LinkChanges {
  const { records } = room.person;
  let isChanging = false;

  return {
    async make(change) {
      isChanging = true;
      try {
        return await CHANGES[change](room);
      } finally {
        isChanging = false;
      }
    },
    retired(invitation, { ended }, isNews = true) {
      const { access, link } = room;
      const id = deriveInvitationId(invitation);
      endLettingIn(records, invitation);
      if (!access?.invitation || deriveInvitationId(access.invitation) !== id || access.isLinkOver) return;
      const { delegate } = access;
      if (delegate) {
        const withoutRight = { delegateSk: delegate.delegateSk.slice(), chain: [] };
        room.changeLink(link, { invitation, inviterSk: null, delegate: withoutRight });
      } else if (invitation.persistent && !isChanging) {
        // a device that has the key of the link itself keeps it: with that the person replaces the link
        room.changeLink(link, { invitation, inviterSk: access.inviterSk?.slice() ?? null, isLinkOver: true });
      }
      if (isNews && !isChanging) room.say({ kind: 'problem', text: ended ? ENDED : REPLACED });
    },
  };
}
