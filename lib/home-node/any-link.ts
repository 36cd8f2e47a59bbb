import { invitationAuthority, type RoomInvitation } from '../room/invitations/invitation.ts';
import { parseRoomLink, type RoomLink } from '../room/links/room-link.ts';
import type { NodeRoomDescriptor } from './descriptor.ts';
import { anyNodeRoomFromLink } from './link.ts';

/** What any link to a room says, wherever the room lives. */
export type LinkToRoom = Omit<RoomLink, 'invitation' | 'secret'> & {
  /** Who keeps the room. Null for an old link, which carries the room's secret itself. */
  readonly authority: string | null;
} & (
    | { readonly invitation: RoomInvitation; readonly secret: null; readonly node: null }
    | { readonly invitation: null; readonly secret: Uint8Array; readonly node: null }
    /** The room lives on somebody's home node. Its relay stands in the link: no other may hear of it. */
    | { readonly invitation: null; readonly secret: null; readonly node: NodeRoomDescriptor }
  );

/** Throws a sentence for the person when the text is no link to a room. Also for one that is over. */
export function parseLink(link: string): LinkToRoom {
  try {
    const room = parseRoomLink(link);
    return { ...room, authority: room.invitation && invitationAuthority(room.invitation), node: null };
  } catch (error) {
    const node = anyNodeRoomFromLink(link);
    if (node) return toNode(node);
    throw error;
  }
}

const toNode = (node: NodeRoomDescriptor): LinkToRoom => ({
  relays: [node.relay],
  iceUrls: node.iceUrls,
  policy: node.existing?.policy ?? null,
  name: null,
  pairingCode: null,
  pairingPerson: null,
  authority: node.authority,
  invitation: null,
  secret: null,
  node,
});

/** Null for a link that this version cannot read. */
export function readLink(link: string): LinkToRoom | null {
  try {
    return parseLink(link);
  } catch {
    return null;
  }
}

/** Null also for links without one. */
export const invitationOf = (link: string): RoomInvitation | null => readLink(link)?.invitation ?? null;
