import { invitationAuthority } from '../../../../lib/room/invitations/invitation.ts';
import type { RoomAccess, RoomContext, RoomPhase } from '../../open/room-context.ts';
import { readRoomEpochRecord } from '../../records/epoch-records.ts';
import { loadSavedRoom } from '../../records/saved-room.ts';
import { type KeptChatNeeds, openKeptChat } from './kept-chat.ts';
import { archiveHasNoLaterEpoch } from './later-epoch.ts';

export type SavedCopyNeeds = KeptChatNeeds & {
  /** As whom the person goes into rooms. */
  participant(): string;
};

/**
 * Whoever was in a room can read what this device has kept of it, also while it takes their signer to go back in. Gives how the
 * room stands then, or null where it may have gone on without them, or is somebody else's.
 */
export const createSavedCopies =
  (needs: SavedCopyNeeds) =>
  async (room: RoomContext, access: RoomAccess): Promise<RoomPhase | null> => {
    const { store, archives } = needs;
    const { roomId, secret, policy, invitation, approved } = access;
    const saved = loadSavedRoom(store, roomId);
    const participant = needs.participant();
    if (!saved?.keep || saved.joinedAs !== participant || !invitation || approved) return null;
    const epoch = readRoomEpochRecord(store, roomId);
    if (epoch?.removed.includes(participant)) return null;
    const source = { roomId, authority: invitationAuthority(invitation) };
    if (!(await archiveHasNoLaterEpoch(archives.of(roomId, store), source, epoch?.epoch ?? 0))) return null;
    if (!room.current()) return null;
    const chat = openKeptChat(needs, room, { secret, policy, epoch, participant });
    return { at: 'saved', note: noteOf(saved.connectedAt), chat, participant };
  };

function noteOf(connectedAt: number | undefined): string {
  const at =
    connectedAt && new Date(connectedAt * 1000).toLocaleString([], { dateStyle: 'medium', timeStyle: 'short' });
  const since = at ? ` Last connected ${at}.` : '';
  return `Showing saved messages.${since} Reconnect before sending to this room.`;
}
