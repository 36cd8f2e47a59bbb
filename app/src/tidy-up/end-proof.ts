import type { BoundedHistoryReader } from '../../../lib/deletion/bounded-reader.ts';
import type { Seconds } from '../../../lib/flow/clock.ts';
import { type NostrEvent, tagValue } from '../../../lib/nostr/event.ts';
import { decodeRekeyNotice } from '../../../lib/room/epochs/rekey-reader.ts';
import { invitationAuthority, type RoomInvitation } from '../../../lib/room/invitations/invitation.ts';
import { deriveInvitationId } from '../../../lib/room/invitations/invitation-keys.ts';
import {
  decodeInvitationRetirementNotice,
  decodeRoomEnd,
  encodeInvitationRetirement,
  encodeRoomEnd,
} from '../../../lib/room/invitations/retirement.ts';
import { KINDS } from '../../../lib/room/kinds.ts';
import type { PoolView } from '../relays/pool-view.ts';
import type { DeletionMaterial } from './deletion-material.ts';

/**
 * Whoever keeps a room and has all its people delete it says so by the last change of its key, and in the clear, at its link and of
 * the room itself, for devices that lack the keys before. Devices that were away find it there.
 */
type EndProof = {
  readonly relay: string;
  readonly rekeys: readonly NostrEvent[];
  readonly notices: readonly NostrEvent[];
  /** The relay has no others. */
  readonly isComplete: boolean;
};

type Room = Pick<DeletionMaterial, 'roomId' | 'relays' | 'epochs'>;

/** Devices that were away for longer have forgotten the way into the room. */
const NOTICE_SECONDS = 30 * 24 * 60 * 60;

function readProofs(room: Room, invitation: RoomInvitation, reader: BoundedHistoryReader): Promise<EndProof[]> {
  const { roomId, relays, epochs } = room;
  // whoever was let in may invite others, and end their own invitation, but not the room
  const authority = invitationAuthority(invitation);
  const of = (kind: number, ...about: string[]) => ({ kinds: [kind], authors: [authority], '#d': about });
  const isRekey = (event: NostrEvent) =>
    epochs.some((epoch) => decodeRekeyNotice(event, { roomId, authority }, epoch)?.destruct === true);
  const readNotice = (event: NostrEvent) =>
    decodeRoomEnd(event, { roomId, authority }) ?? decodeInvitationRetirementNotice(event, invitation);
  const id = deriveInvitationId(invitation);
  return Promise.all(
    relays.map(async (relay) => {
      const rekeys = await reader.read(relay, of(KINDS.ROOM_REKEY, roomId));
      const notices = await reader.read(relay, of(KINDS.INVITATION_RETIREMENT, id, roomId));
      return {
        relay,
        rekeys: rekeys.events.filter(isRekey),
        notices: notices.events.filter((event) => readNotice(event)?.destruct),
        isComplete: rekeys.isComplete && notices.isComplete,
      };
    }),
  );
}

/** Whether that was said. Null as long as a relay that may know has not answered. */
export async function hasAskedToSelfDestruct(
  room: Room & Pick<DeletionMaterial, 'link'>,
  reader: BoundedHistoryReader,
): Promise<boolean | null> {
  // a room without an invitation has no keeper
  if (!room.link) return false;
  const proofs = await readProofs(room, room.link.invitation, reader);
  if (proofs.some(({ rekeys, notices }) => rekeys.length + notices.length > 0)) return true;
  return proofs.every(({ isComplete }) => isComplete) ? false : null;
}

/** Gives it to the relays that lack it. The program may have ended before it was said at the link. */
export async function repeatEnd(
  room: Room,
  { invitation, inviterSk }: { readonly invitation: RoomInvitation; readonly inviterSk: Uint8Array },
  needs: {
    readonly reader: BoundedHistoryReader;
    readonly pool: Pick<PoolView, 'publishQuietly'>;
    readonly now: Seconds;
  },
): Promise<void> {
  const { reader, pool, now } = needs;
  if (invitationAuthority(invitation) !== invitation.inviter) return;
  const proofs = await readProofs(room, invitation, reader);
  const [rekey] = proofs.flatMap(({ rekeys }) => rekeys);
  const known = proofs.flatMap(({ notices }) => notices);
  // one that ended at its time needs no word
  if (!rekey && known.length === 0) return;
  const terms = { destruct: true, now, endsAt: now + NOTICE_SECONDS };
  const findIn = (notices: readonly NostrEvent[], notice: NostrEvent) =>
    notices.find((each) => tagValue(each, 'd') === tagValue(notice, 'd'));
  const wanted = [
    encodeInvitationRetirement({ invitation, inviterSk, ended: true, ...terms }),
    encodeRoomEnd({ roomId: room.roomId, authoritySk: inviterSk, ...terms }),
  ].map((notice) => findIn(known, notice) ?? notice);
  for (const { relay, rekeys, notices } of proofs) {
    const missing = [
      ...(rekeys.length === 0 && rekey ? [rekey] : []),
      ...wanted.filter((each) => !findIn(notices, each)),
    ];
    for (const event of missing) {
      await pool
        .publishQuietly(relay, event)
        .catch((error) => console.warn('A relay does not know that a room has gone:', error));
    }
  }
}
