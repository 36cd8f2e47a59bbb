import { wipe } from '../../../../lib/crypto/bytes.ts';
import { every } from '../../../../lib/flow/clock.ts';
import { deriveInvitationId } from '../../../../lib/room/invitations/invitation-keys.ts';
import { findPublishedInvitation } from '../../../../lib/room/invitations/published-invitation.ts';
import type { OpenRoom } from '../../open/open-room.ts';
import { retiredLinks } from '../../records/retired-links.ts';
import { listsForLink } from '../../room/facts/lists-for-link.ts';
import { takeListedLink } from './follow-link.ts';
import type { LinkChanges } from './link-changes.ts';
import { linkKey } from './link-rights.ts';
import { renewGroupInvitation } from './publish-group-invitation.ts';

const AGAIN_MS = 6 * 60 * 60 * 1000;

/**
 * A group link should open its room for years, and relays forget. The keeper brings it back to them while they are
 * in it, on each of their devices. So it is with the word that an earlier link has ended. Gives what does so at once.
 */
export function keepLinkWorking(room: OpenRoom, retired: LinkChanges['retired']): () => void {
  const { session, transport, person, page } = room;
  const { clock } = page;
  /** Relays forget that, too. */
  const ended = new Set<string>();

  async function renew(): Promise<void> {
    takeListedLink(room);
    const { access } = room;
    // a room with a members list has no use for a link that admits everybody
    if (!access?.invitation?.persistent || access.policy?.members) return;
    const { invitation, secret, relays, endsAt, destruct } = access;
    const id = deriveInvitationId(invitation);
    const inviterSk = ended.has(id) ? null : linkKey(room);
    if (!inviterSk) return;
    try {
      const { retirement, newest } = await findPublishedInvitation(invitation, { transport, clock });
      if (retirement) {
        ended.add(id);
        retired(invitation, retirement);
      } else if (room.current()) {
        // later, the room's secret would be wiped
        const lists = listsForLink(person.records, session.roomId, relays);
        const parts = { invitation, inviterSk, secret, endsAt, destruct, ...lists };
        await renewGroupInvitation(parts, newest, { transport, clock });
      }
    } finally {
      wipe(inviterSk);
    }
  }

  async function tellAgain(): Promise<void> {
    for (const event of retiredLinks(person.records, session.roomId)) {
      if (room.current()) await transport.publish(event).catch(() => {}); // one relay has it already
    }
  }

  const renewAndTell = () => {
    void renew().catch((error) => console.info('The room’s link was not renewed, and will be later:', error));
    void tellAgain();
  };
  renewAndTell();
  room.onClose(every(clock, AGAIN_MS, renewAndTell));
  return renewAndTell;
}
