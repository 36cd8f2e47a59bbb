import { readLink } from '../../../../lib/home-node/any-link.ts';
import { deriveInvitationId } from '../../../../lib/room/invitations/invitation-keys.ts';
import type { AskedRoom } from '../../joining/asking/asked-rooms.ts';
import type { SavedRoom } from '../../records/saved-room.ts';

/** A row's room. `asked`: the person still waits at its door, so that this device has no key of it. */
export type ListedRoom = SavedRoom & { readonly asked?: true };

/** The rooms at whose doors the person waits, unless they stand in the list already. */
export const roomsAskedFor = (asked: readonly AskedRoom[], saved: readonly SavedRoom[]): readonly ListedRoom[] =>
  asked.flatMap(({ link, askedAt }) => {
    const roomId = idOf(link);
    if (roomId === null || saved.some((room) => room.link === link || room.roomId === roomId)) return [];
    const name = readLink(link)?.name ?? undefined;
    return { roomId, link, name, openedAt: askedAt, readAt: 0, readIds: [], asked: true };
  });

/** A link to a room that lets each person in by hand names its invitation alone. */
function idOf(link: string): string | null {
  const { node, invitation } = readLink(link) ?? {};
  if (node) return node.room;
  return invitation ? (invitation.ownerApprovedRoom ?? deriveInvitationId(invitation)) : null;
}
