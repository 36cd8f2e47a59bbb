import { invitationOf } from '../../../../lib/home-node/any-link.ts';
import { invitationAuthority } from '../../../../lib/room/invitations/invitation.ts';
import { deriveRoom } from '../../../../lib/room/room-keys.ts';
import { unlessSealed } from '../../records/records.ts';
import { listRoomRecords, loadSavedRoom, type SavedRoom } from '../../records/saved-room.ts';
import type { PersonStore } from '../../records/stores.ts';
import { madeHere } from './keeper-key.ts';
import type { createKnownAdmissions } from './known-admission.ts';

type Needs = { readonly store: PersonStore; readonly known: ReturnType<typeof createKnownAdmissions> };

/** A link is what stands behind its "#", whatever host shows the pages. */
const fragmentOf = (link: string): string => link.slice(link.indexOf('#') + 1);

/** The link with which a room is saved, for one that differs from it in the host alone. Rooms are found by comparing links. */
function asSaved(rooms: readonly SavedRoom[], link: string): string {
  const same = rooms.filter((room) => fragmentOf(room.link) === fragmentOf(link)).map((room) => room.link);
  return same.includes(link) ? link : (same[0] ?? link);
}

/**
 * Somebody may be sent a fresh link to a room in which they are, where a member would have to let them in once more. Gives the
 * link by which this device knows the room, or the same one back.
 */
export const createKnownLinks =
  ({ store, known }: Needs) =>
  (sent: string): string => {
    const rooms = listRoomRecords(store);
    const link = asSaved(rooms, sent);
    const invitation = invitationOf(link);
    // a group link asks nobody, and what a room's owner approved is found by the room itself
    if (!invitation || invitation.persistent || invitation.ownerApprovedRoom !== undefined) return link;
    const authority = invitationAuthority(invitation);
    const made = madeHere(store, authority);
    if (made) return loadSavedRoom(store, deriveRoom(made.roomSecret).roomId)?.link ?? link;
    const opens = (each: typeof invitation) => unlessSealed(() => known(each) !== null, false);
    if (opens(invitation)) return link;
    // whoever invites can name any authority: only the inviter of a room has proved to be who the link says
    const isSame = (room: SavedRoom) => {
      const by = room.endedAt === undefined ? invitationOf(room.link) : null;
      return by !== null && (by.inviter === authority || by.inviter === invitation.inviter) && opens(by);
    };
    return rooms.find(isSame)?.link ?? link;
  };
