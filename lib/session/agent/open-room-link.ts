import { type Clock, nowSeconds } from '../../flow/clock.ts';
import type { EventSigner } from '../../nostr/event.ts';
import { cleanRelayUrls, MAX_POOL_RELAYS } from '../../nostr/relay-url.ts';
import type { Transport } from '../../nostr/transport.ts';
import { ROOM_PAST_END_MESSAGE } from '../../room/errors.ts';
import { requestDelegatedAdmission } from '../../room/invitations/admission-asker.ts';
import type { DelegatedAdmission } from '../../room/invitations/grant.ts';
import { requestPersistentRoomAdmission } from '../../room/invitations/group-admission.ts';
import { invitationAuthority, type RoomInvitation } from '../../room/invitations/invitation.ts';
import { parseRoomLink, type RoomLink } from '../../room/links/room-link.ts';
import type { SessionRoom } from '../session-options.ts';
import { checkQuiet } from './quiet-line.ts';

/** The room that a link opens. */
export type OpenedRoom = {
  readonly room: SessionRoom;
  /** The relays of the room. */
  readonly relays: readonly string[];
  /** The members' devices delete the room when it ends. */
  readonly destruct: boolean;
  /** With this, the program can admit others who come by the same link. */
  readonly guests: { readonly invitation: RoomInvitation; readonly delegate: DelegatedAdmission['delegate'] } | null;
};

export type EnterNeeds = {
  readonly clock: Clock;
  readonly name: string;
  readonly identity: EventSigner;
  /** The program's own relays, in addition to those in the link. */
  readonly ownRelays: readonly string[];
  openTransport(relays: readonly string[]): Transport;
  /** The program stores its last wraps in quiet rooms. */
  readonly entersQuiet: boolean;
};

const FOR_DEVICES = 'this is a pairing link for somebody’s second device, not an invitation to the room';

/** The room's own relays come first, up to the limit of one pool. */
export const relaysToUse = (room: readonly string[], own: readonly string[]): readonly string[] =>
  cleanRelayUrls([...room, ...own]).slice(0, MAX_POOL_RELAYS);

/** Opens a link, and asks for admission when that is necessary. Throws a sentence when the link opens no room. */
export async function openRoomLink(text: string, needs: EnterNeeds): Promise<OpenedRoom> {
  const link = parseRoomLink(text);
  if (link.pairingCode) throw new Error(FOR_DEVICES);
  checkQuiet(link.policy, needs.identity.pubkey, needs.entersQuiet);
  const policy = link.policy ?? undefined;
  if (!link.invitation) {
    return { room: { secret: link.secret, policy }, relays: link.relays, destruct: false, guests: null };
  }
  const { room, ...opened } = await askFor(link, link.invitation, needs);
  if (room.endsAt !== undefined && room.endsAt <= nowSeconds(needs.clock)) throw new Error(ROOM_PAST_END_MESSAGE);
  return { ...opened, room: { ...room, policy, authority: invitationAuthority(link.invitation) } };
}

async function askFor(
  { relays }: RoomLink,
  invitation: RoomInvitation,
  { clock, name, identity, ownRelays, openTransport }: EnterNeeds,
): Promise<OpenedRoom> {
  const transport = openTransport(relaysToUse(relays, ownRelays));
  try {
    if (invitation.persistent) {
      const found = await requestPersistentRoomAdmission(invitation, { transport, clock });
      const room = { secret: found.secret, endsAt: found.endsAt ?? undefined };
      return { room, relays: found.relays ?? relays, destruct: found.destruct, guests: null };
    }
    const { secret, epoch, delegate } = await requestDelegatedAdmission({
      transport,
      clock,
      invitation,
      name,
      identity,
    });
    const room = { secret, expectedEpoch: epoch ?? undefined };
    return { room, relays, destruct: false, guests: { invitation, delegate } };
  } finally {
    transport.close();
  }
}
