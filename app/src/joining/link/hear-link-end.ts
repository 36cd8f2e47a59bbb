import { deriveInvitationId } from '../../../../lib/room/invitations/invitation-keys.ts';
import { decodeInvitationRetirementNotice } from '../../../../lib/room/invitations/retirement.ts';
import { KINDS } from '../../../../lib/room/kinds.ts';
import type { OpenRoom } from '../../open/open-room.ts';
import type { LinkChanges } from './link-changes.ts';

/** A group link lets people in by itself, so that no member answers its guests and hears from them that it has ended. */
export function hearLinkEnd(room: OpenRoom, retired: LinkChanges['retired']): void {
  let heard: string | null = null;
  let stop = () => {};

  function listen(): void {
    const invitation = room.access?.invitation;
    const id = invitation?.persistent ? deriveInvitationId(invitation) : null;
    if (id === heard) return;
    heard = id;
    stop();
    stop = () => {};
    if (!invitation || id === null) return;
    let isNews = false;
    const filter = { kinds: [KINDS.INVITATION_RETIREMENT], authors: [invitation.inviter], '#d': [id] };
    stop = room.transport.subscribe(
      [filter],
      (event) => {
        const retirement = decodeInvitationRetirementNotice(event, invitation);
        if (retirement && heard === id) retired(invitation, retirement, isNews);
      },
      () => {
        isNews = true;
      },
    );
  }

  listen();
  room.onClose(room.on('link', listen));
  room.onClose(() => stop());
}
