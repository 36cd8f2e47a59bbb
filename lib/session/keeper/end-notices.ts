import { type Clock, pause } from '../../flow/clock.ts';
import type { NostrEvent } from '../../nostr/event.ts';
import type { Transport } from '../../nostr/transport.ts';
import type { RoomInvitation } from '../../room/invitations/invitation.ts';
import { encodeInvitationRetirement, encodeRoomEnd } from '../../room/invitations/retirement.ts';

/** With what a device ends a room. */
export type RoomEndKeys = {
  readonly authoritySk: Uint8Array;
  /** What leads into the room, as far as this device can end it. The present link may be another one's. */
  readonly links: readonly { readonly invitation: RoomInvitation; readonly inviterSk: Uint8Array }[];
};

type EndTerms = {
  readonly roomId: string;
  readonly destruct: boolean;
  /** Whole seconds. */
  readonly now: number;
  /** When the room would have ended by itself. */
  readonly endsAt: number | undefined;
};

/** Devices that were away for longer have forgotten the way into the room. */
const NOTICE_SECONDS = 30 * 24 * 60 * 60;
const NOTICE_TRIES = 5;
const NOTICE_PAUSE_MS = 30_000;

/** Tell whoever comes with a link that the room is over. */
export function endNotices(
  { authoritySk, links }: RoomEndKeys,
  { roomId, destruct, now, endsAt }: EndTerms,
): readonly NostrEvent[] {
  const terms = { now, destruct, ended: true, endsAt: destruct ? now + NOTICE_SECONDS : endsAt };
  return [
    ...links.map(({ invitation, inviterSk }) => encodeInvitationRetirement({ invitation, inviterSk, ...terms })),
    // for those who came in by links of others
    encodeRoomEnd({ roomId, authoritySk, ...terms }),
  ];
}

/**
 * Only for a room that has ended. Relays that have just taken a lot may ask for a pause: until one has the notices, whoever opens
 * a link learns of the end inside.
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
