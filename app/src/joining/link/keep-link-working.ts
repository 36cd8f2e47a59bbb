import { wipe } from '../../../../lib/crypto/bytes.ts';
import { every } from '../../../../lib/flow/clock.ts';
import type { RoomInvitation } from '../../../../lib/room/invitations/invitation.ts';
import { findRetirement } from '../../../../lib/room/invitations/retirement.ts';
import { parseRoomLink } from '../../../../lib/room/links/room-link.ts';
import type { OpenRoom } from '../../open/open-room.ts';
import type { RoomAccess } from '../../open/room-context.ts';
import { isKeyOf } from '../../records/kept-admissions.ts';
import { roomOwnerKey } from '../../records/room-owner.ts';
import { loadSavedRoom } from '../../records/saved-room.ts';
import { publishGroupInvitation } from './publish-group-invitation.ts';

const AGAIN_MS = 6 * 60 * 60 * 1000;

/**
 * A group link should open its room for years, and relays forget. Whoever keeps the room brings it back to them while they are
 * in it, on each of their devices.
 */
export function keepLinkWorking(room: OpenRoom): void {
  const { access, session, transport, person, page } = room;
  const { clock } = page;
  /** Relays forget that, too. */
  const retired = new Set<string>();

  async function renew({ inviterSk, secret, relays, endsAt, destruct }: RoomAccess): Promise<void> {
    // another device may have replaced the link with which this one opened the room
    const link = loadSavedRoom(person.records, session.roomId)?.link;
    const invitation = link === undefined || retired.has(link) ? null : parseRoomLink(link).invitation;
    if (!link || !invitation?.persistent) return;
    const key = keyOf(invitation, inviterSk);
    if (!key) return;
    try {
      if (await findRetirement(invitation, { transport, clock })) retired.add(link);
      // by now the room's secret may be wiped
      else if (room.current()) {
        const parts = { invitation, inviterSk: key, secret, relays, endsAt, destruct };
        await publishGroupInvitation(parts, { transport, clock });
      }
    } finally {
      wipe(key);
    }
  }

  function keyOf({ inviter }: RoomInvitation, made: Uint8Array | null): Uint8Array | null {
    if (made && isKeyOf(made, inviter)) return made.slice();
    const { roomId, participant } = session;
    return roomOwnerKey(person.records, participant, { roomId, authority: inviter });
  }

  // a room with a members list has no use for a link that admits everybody
  if (!access || access.policy?.members) return;
  const renewOrWait = () =>
    void renew(access).catch((error) => console.info('The room’s link was not renewed, and will be later:', error));
  renewOrWait();
  room.onClose(every(clock, AGAIN_MS, renewOrWait));
}
