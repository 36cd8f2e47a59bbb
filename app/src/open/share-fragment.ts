import { MAX_RELAY_HINTS } from '../../../lib/room/links/network-hints.ts';
import { encodeRoomFragment, type RoomLinkParts } from '../../../lib/room/links/room-link.ts';
import type { RoomAccess } from './room-context.ts';

type SharedRoom = Pick<RoomAccess, 'secret' | 'invitation' | 'relays' | 'iceUrls' | 'policy' | 'name'>;

/** The parts by which a link adds another device of the same person. */
export type PairingParts = Pick<RoomLinkParts, 'pairingCode' | 'pairingPerson'>;

/** What stands after the "#" of the link by which this person lets others into the room. */
export function encodeShareFragment({ secret, invitation, ...room }: SharedRoom, pairing: PairingParts = {}): string {
  if (invitation?.ownerApprovedRoom !== undefined && pairing.pairingCode) {
    throw new Error('Ask the host to approve the other device using this room’s invitation.');
  }
  const relays = room.relays.slice(0, MAX_RELAY_HINTS);
  // a guest who gets an invitation must not get the secret as well: it could never be taken back
  return encodeRoomFragment({ ...room, ...pairing, relays, ...(invitation ? { invitation } : { secret }) });
}
