import { wipe } from '../../../../lib/crypto/bytes.ts';
import { nowSeconds } from '../../../../lib/flow/clock.ts';
import { readLink } from '../../../../lib/home-node/any-link.ts';
import type { RoomPolicy } from '../../../../lib/room/access/room-policy.ts';
import { invitationAuthority, type RoomInvitation } from '../../../../lib/room/invitations/invitation.ts';
import { formatFullTime } from '../../../../lib/ui/dates.ts';
import type { RoomAccess, RoomContext, RoomPhase } from '../../open/room-context.ts';
import { isPairedDevice, passHolder } from '../../records/device-records.ts';
import { readRoomEpochRecord } from '../../records/epoch-records.ts';
import { keptAdmission } from '../../records/kept-admissions.ts';
import { guestBefore } from '../../records/participant-key.ts';
import { listRoomRecords, loadSavedRoom, type SavedRoom } from '../../records/saved-room.ts';
import type { createKnownAdmissions } from '../link/known-admission.ts';
import { type KeptChatNeeds, openKeptChat } from './kept-chat.ts';
import { archiveHasNoLaterEpoch } from './later-epoch.ts';

export type SavedCopyNeeds = KeptChatNeeds & {
  /** As whom the person goes into rooms. */
  participant(): string;
  /** The account that acts here, or null. */
  acting(): string | null;
  readonly known: ReturnType<typeof createKnownAdmissions>;
};

export type SavedCopy = Extract<RoomPhase, { at: 'saved' }>;

type ReadableRoom = {
  readonly secret: Uint8Array;
  readonly policy: RoomPolicy | null;
  readonly invitation: RoomInvitation;
};

/**
 * A member can read what this device has kept of a room, also while they cannot go back in by themselves. Each gives how the room
 * stands then, or null where it may have gone on without them, or is another person's.
 */
export function createSavedCopies(needs: SavedCopyNeeds) {
  const { store, clock, archives, known } = needs;

  /** On a device that a person has added for half a day, they are who they are on the other one, unless an account acts there. */
  function readerOf(roomId: string): string {
    const added = needs.acting() === null && isPairedDevice(store, roomId) ? passHolder(store, roomId) : null;
    return added ?? needs.participant();
  }

  async function copyOf(
    room: RoomContext,
    saved: SavedRoom,
    { secret, policy, invitation }: ReadableRoom,
  ): Promise<SavedCopy | null> {
    const { roomId } = saved;
    const participant = readerOf(roomId);
    if (saved.joinedAs !== participant) return null;
    const epoch = readRoomEpochRecord(store, roomId);
    if (epoch?.removed.includes(participant)) return null;
    const source = { roomId, authority: invitationAuthority(invitation) };
    if (!(await archiveHasNoLaterEpoch(archives.of(roomId, store), source, epoch?.epoch ?? 0))) return null;
    if (!room.current()) return null;
    const chat = openKeptChat(needs, room, { secret, policy, epoch, participant });
    const guest = guestBefore(store, roomId, participant);
    return { at: 'saved', note: noteOf(saved.connectedAt), goOn: 'atDoor', roomId, chat, participant, guest };
  }

  return {
    /** It takes their signer. */
    async withoutSigner(room: RoomContext, access: RoomAccess): Promise<SavedCopy | null> {
      const { roomId, secret, policy, invitation, approved } = access;
      const saved = loadSavedRoom(store, roomId);
      if (!saved?.keep || !invitation || approved) return null;
      const copy = await copyOf(room, saved, { secret, policy, invitation });
      return copy && { ...copy, note: `${copy.note} Reconnect before sending to this room.` };
    },
    /** Another member has to let them in once more. */
    async whileAsking(room: RoomContext): Promise<SavedCopy | null> {
      const saved = listRoomRecords(store).find(({ link }) => link === room.link);
      const { invitation = null, policy = null } = readLink(room.link) ?? {};
      if (!saved || !invitation || invitation.ownerApprovedRoom !== undefined) return null;
      const admission = known(invitation) ? null : keptAdmission(store, invitation, nowSeconds(clock));
      if (!admission) return null;
      const { roomSecret: secret } = admission;
      room.onClose(() => wipe(secret));
      const copy = await copyOf(room, saved, { secret, policy, invitation });
      return copy && { ...copy, goOn: 'asking' };
    },
  };
}

function noteOf(connectedAt: number | undefined): string {
  const at = connectedAt && formatFullTime(connectedAt);
  return `Showing saved messages.${at ? ` Last connected ${at}.` : ''}`;
}
