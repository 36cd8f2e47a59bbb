import { invitationAuthority, type RoomInvitation } from '../room/invitations/invitation.ts';
import { NewerLinkError, parseRoomLink, type RoomLink } from '../room/links/room-link.ts';
import type { NodeRoomDescriptor } from './descriptor.ts';
import { anyNodeRoomFromLink } from './link.ts';

/** The contents of any link to a room, whether the room is on relays or on a node. */
export type LinkToRoom = Omit<RoomLink, 'invitation' | 'secret'> & {
  /** The key that keeps the room. Null for an old link, which has the room's secret itself. */
  readonly authority: string | null;
} & (
    | { readonly invitation: RoomInvitation; readonly secret: null; readonly node: null }
    | { readonly invitation: null; readonly secret: Uint8Array; readonly node: null }
    /** The room is on a home node, whose relay is in the link. No other relay may learn of the room. */
    | { readonly invitation: null; readonly secret: null; readonly node: NodeRoomDescriptor }
  );

export const NEEDS_NEWER_VERSION = 'This link needs a newer version of Quendle.';

/** Throws a sentence for the person when the text is not a link to a room, or its room is over. */
export function parseLink(link: string): LinkToRoom {
  try {
    const room = parseRoomLink(link);
    return { ...room, authority: room.invitation && invitationAuthority(room.invitation), node: null };
  } catch (error) {
    const node = anyNodeRoomFromLink(link);
    if (node) return toNode(node);
    throw error instanceof NewerLinkError ? new NewerLinkError(NEEDS_NEWER_VERSION) : error;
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

/** Whether the link is whole, and was made by a later version of the program. */
export function needsNewerVersion(link: string): boolean {
  try {
    parseLink(link);
    return false;
  } catch (error) {
    return error instanceof NewerLinkError;
  }
}

/** Also null for links without an invitation. */
export const invitationOf = (link: string): RoomInvitation | null => readLink(link)?.invitation ?? null;
