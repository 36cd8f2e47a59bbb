import { publicKeyOf } from '../../crypto/nostr-keys.ts';
import type { Transport } from '../../nostr/transport.ts';
import { generateDeviceKeys, localIdentity } from '../../room/credentials/local-identity.ts';
import { invitationAuthority, type RoomInvitation } from '../../room/invitations/invitation.ts';
import { deriveInvitationId } from '../../room/invitations/invitation-keys.ts';
import type { createLiveAdmissions } from '../../room/invitations/live-admission.ts';
import { readLiveDescriptor } from '../../room/invitations/live-admission-wire.ts';
import { decodeInvitationRetirementNotice, retirementError } from '../../room/invitations/retirement.ts';
import { KINDS } from '../../room/kinds.ts';
import { parseRoomLink } from '../../room/links/room-link.ts';
import { enterRoom, type JoinedRoom, type JoinRoomNeeds } from '../agent/join-room.ts';
import { checkQuiet } from '../agent/quiet-line.ts';

export type JoinLiveNeeds = Omit<JoinRoomNeeds, 'relays' | 'deviceKeyFor' | 'letsGuestsIn' | 'postingIn'> & {
  /** The text that came with the link, and names its room. */
  readonly descriptor: string;
  /** The key of the device to which admission was promised. */
  readonly deviceSk: Uint8Array;
  /** One for the whole program. */
  readonly requestAdmission: ReturnType<typeof createLiveAdmissions>;
  readonly signal?: AbortSignal | undefined;
  /** Whether the program knows that the link no longer admits anybody. */
  isRetired?(): boolean;
};

const MOST_NOTICES = 64;

const calledOff = () => new Error('live admission cancelled or retired');

/** Brings a program into a room whose owner is online, and who tells it the room's present state. Copies on relays are not used. */
export async function joinLive(needs: JoinLiveNeeds): Promise<JoinedRoom> {
  const { clock, deviceSk, openTransport } = needs;
  const link = parseRoomLink(needs.link);
  const { invitation } = link;
  if (!invitation?.persistent || link.pairingCode) {
    throw new Error('live admission needs a persistent invitation, device and explicit route');
  }
  const roomId = readLiveDescriptor(needs.descriptor, invitation);
  if (!roomId) throw new Error('live admission descriptor does not match this invitation');
  const identity = needs.identity ?? localIdentity(generateDeviceKeys().secretKey);
  checkQuiet(link.policy, identity.pubkey, false);

  const given = needs.signal ?? new AbortController().signal;
  const isCalledOff = () => given.aborted || needs.isRetired?.() === true;
  const mustStand = () => {
    if (isCalledOff()) throw calledOff();
  };
  mustStand();
  const transport = openTransport(link.relays);
  const retirement = watchRetirement(transport, invitation);
  const signal = AbortSignal.any([given, retirement.signal]);
  let room: JoinedRoom | null = null;
  try {
    const ownerDevice = publicKeyOf(deviceSk);
    const found = await needs.requestAdmission({ transport, invitation, roomId, ownerDevice, signal });
    mustStand();
    const confirmWithinMs = found.expiresAt * 1000 - clock.nowMs();
    if (confirmWithinMs <= 0) throw new Error('live admission expired before epoch confirmation');
    const { secret, endsAt, relays, destruct } = found.admission;
    const opened = {
      room: {
        secret,
        authority: invitationAuthority(invitation),
        policy: link.policy ?? undefined,
        endsAt: endsAt ?? undefined,
        expectedEpoch: found.epochHint,
        requireFreshEpoch: true,
        confirmWithinMs,
      },
      relays: relays ?? link.relays,
      destruct,
      guests: null,
    };
    room = await enterRoom(opened, { ...needs, identity, deviceKeyFor: () => deviceSk, signal });
    retirement.signal.throwIfAborted();
    mustStand();
    return room;
  } catch (error) {
    await room?.leave();
    // other failures after the retirement were caused by it
    retirement.signal.throwIfAborted();
    throw isCalledOff() ? calledOff() : error;
  } finally {
    retirement.close();
    transport.close();
  }
}

/** The signal aborts with the reason that the person who wants to enter should see. */
function watchRetirement(transport: Transport, invitation: RoomInvitation) {
  const retired = new AbortController();
  let notices = 0;
  const { inviter } = invitation;
  const filter = { kinds: [KINDS.INVITATION_RETIREMENT], authors: [inviter], '#d': [deriveInvitationId(invitation)] };
  const close = transport.subscribe([filter], (event) => {
    const notice = decodeInvitationRetirementNotice(event, invitation);
    if (notice) retired.abort(retirementError(notice));
    else if (++notices > MOST_NOTICES) retired.abort(calledOff());
  });
  return { signal: retired.signal, close };
}
