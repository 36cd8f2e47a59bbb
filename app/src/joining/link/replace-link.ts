import { nowSeconds } from '../../../../lib/flow/clock.ts';
import { encodeInvitationRetirement } from '../../../../lib/room/invitations/retirement.ts';
import type { OpenRoom } from '../../open/open-room.ts';
import { dropInvitationOwner } from '../../records/kept-admissions.ts';
import { keepRetiredLinks } from '../../records/retired-links.ts';
import { loadSavedRoom } from '../../records/saved-room.ts';
import { listsForLink } from '../../room/facts/lists-for-link.ts';
import { linksToEnd } from './link-rights.ts';
import { createLink } from './new-link.ts';
import { publishGroupInvitation } from './publish-group-invitation.ts';
import { publishInTime } from './publish-in-time.ts';

const NOT_ENDED = 'No relay has confirmed that the old link has ended. It may still work: try again.';

/**
 * Gives the room a fresh link, and ends the one before with all others that this device has made. Until a relay has heard of
 * that, the old one stays the room's link: the person has to know that it may still let people in.
 */
export async function rotateRoomLink(room: OpenRoom): Promise<string> {
  const { access, person, session, transport, page } = room;
  const { records } = person;
  const old = linksToEnd(room);
  if (!access?.invitation || !old?.[0]) {
    throw new Error('Only the browser that opened this room can rotate its invitation.');
  }
  const { secret, relays, endsAt, destruct, invitation: current } = access;
  const needs = { transport, clock: page.clock };
  const now = nowSeconds(page.clock);
  const retirements = old.map(({ invitation, inviterSk }) =>
    encodeInvitationRetirement({ invitation, inviterSk, now, endsAt: endsAt ?? undefined }),
  );
  const link = createLink(room, access, { persistent: current.persistent, inviterSk: old[0].inviterSk });
  try {
    const { invitation, inviterSk } = link;
    if (current.persistent) {
      const lists = listsForLink(records, session.roomId, relays);
      await publishGroupInvitation({ invitation, inviterSk, secret, endsAt, destruct, ...lists }, needs);
    }
    await Promise.all(retirements.map((event) => publishInTime(event, NOT_ENDED, needs)));
  } catch (error) {
    link.drop();
    throw error;
  }
  // it may have been forgotten meanwhile
  if (loadSavedRoom(records, session.roomId)) keepRetiredLinks(records, session.roomId, retirements);
  for (const { invitation } of old) dropInvitationOwner(records, invitation);
  link.use();
  return 'A fresh link is ready. Current clients will no longer answer the old link. Existing members stay.';
}
