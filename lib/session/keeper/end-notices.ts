import { type Clock, pause, type Seconds } from '../../flow/clock.ts';
import type { NostrEvent } from '../../nostr/event.ts';
import type { Transport } from '../../nostr/transport.ts';
import type { RoomInvitation } from '../../room/invitations/invitation.ts';
import { encodeInvitationRetirement, encodeRoomEnd } from '../../room/invitations/retirement.ts';

/** The keys with which a device ends a room. */
export type RoomEndKeys = {
  readonly authoritySk: Uint8Array;
  /** The links to the room that this device can end. Another device may have made the present one. */
  readonly links: readonly { readonly invitation: RoomInvitation; readonly inviterSk: Uint8Array }[];
};

type EndTerms = {
  readonly roomId: string;
  readonly destruct: boolean;
  readonly now: Seconds;
  /** The time at which the room would have ended by itself. */
  readonly endsAt: Seconds | undefined;
};

/** Devices that were away for longer have forgotten the room's link. */
const NOTICE_SECONDS = 30 * 24 * 60 * 60;
const NOTICE_TRIES = 5;
const NOTICE_PAUSE_MS = 30_000;

/** Tell people who come with a link that the room is over. */
export function endNotices(
  { authoritySk, links }: RoomEndKeys,
  { roomId, destruct, now, endsAt }: EndTerms,
): readonly NostrEvent[] {
  const terms = { now, destruct, ended: true, endsAt: destruct ? now + NOTICE_SECONDS : endsAt };
  return [
    ...links.map(({ invitation, inviterSk }) => encodeInvitationRetirement({ invitation, inviterSk, ...terms })),
    // for members who entered by links of others
    encodeRoomEnd({ roomId, authoritySk, ...terms }),
  ];
}

/**
 * Only for a room that has ended. Relays may ask for a pause after many events. Until one has the notices, people who open a
 * link learn of the end only inside the room.
 */
export async function publishEndNotices(
  notices: readonly NostrEvent[],
  transport: Pick<Transport, 'publish'>,
  clock: Clock,
): Promise<void> {
  await Promise.all(notices.map((notice) => publish(notice, transport, clock)));
}

async function publish(notice: NostrEvent, transport: Pick<Transport, 'publish'>, clock: Clock): Promise<void> {
  for (let tries = 1; tries <= NOTICE_TRIES; tries++) {
    try {
      await transport.publish(notice);
      return;
    } catch (error) {
      console.warn('The link of an ended room does not say so yet:', error);
      await pause(clock, NOTICE_PAUSE_MS);
    }
  }
}
