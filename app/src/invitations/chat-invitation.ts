import { isHexKey } from '../../../lib/check.ts';
import type { Seconds } from '../../../lib/flow/clock.ts';
import { INVITATION_TAG, RUMOR_KIND, type Rumor } from '../../../lib/gift-wrap/layers.ts';
import { readLink } from '../../../lib/home-node/any-link.ts';
import type { NodeRoomDescriptor } from '../../../lib/home-node/descriptor.ts';
import { nodeRoomFromLink } from '../../../lib/home-node/link.ts';
import { eventId } from '../../../lib/nostr/event.ts';
import type { RoomPolicy } from '../../../lib/room/access/room-policy.ts';
import { parseRoomLink, type RoomLink } from '../../../lib/room/links/room-link.ts';
import { isSamePolicy } from '../home-node/move/match.ts';

/** The sender has made a room for the two of them. */
export type ChatInvitation = {
  readonly id: string;
  readonly sender: string;
  readonly recipient: string;
  readonly roomId: string;
  readonly link: string;
  readonly sentAt: Seconds;
};

/** `onNode` leads to a room on a home node. */
const VERSION = { onRelays: '1', onNode: '2' } as const;
const LONGEST_LINK = 12_000;

/** The rule that only these two may enter a private chat. */
export const privateChatPolicy = (one: string, other: string): RoomPolicy => ({
  tier: 'open',
  members: [one, other].sort(),
});

/** The other person of a private chat. Null for links to all other rooms. */
export const otherInChat = ({ policy }: Pick<RoomLink, 'policy'>, own: string): string | null =>
  policy?.quiet ? null : otherOfTwo(policy, own);

/** The other person of a quiet private chat. The two may have a chat of each kind. */
export const otherInQuietChat = (policy: RoomPolicy | null | undefined, own: string): string | null =>
  policy?.quiet ? otherOfTwo(policy, own) : null;

function otherOfTwo(policy: RoomPolicy | null | undefined, own: string): string | null {
  const { members = [] } = policy ?? {};
  const others = members.filter((member) => member !== own);
  return members.length === 2 && others.length === 1 ? (others[0] ?? null) : null;
}

export type NewInvitation = Omit<ChatInvitation, 'id'>;

/** Gives the invitation, which is to be sealed for both. Throws when neither could read it. */
export function buildInvitationRumor({ sender, recipient, roomId, link, sentAt }: NewInvitation): Rumor {
  const tags = [
    ['p', recipient],
    [INVITATION_TAG, readLink(link)?.node ? VERSION.onNode : VERSION.onRelays, roomId],
  ];
  const fields = { pubkey: sender, created_at: sentAt, kind: RUMOR_KIND, tags, content: link };
  const rumor = { id: eventId(fields), ...fields };
  if (!parseInvitationRumor(rumor, sender)) throw new Error('Invalid private conversation invitation');
  return rumor;
}

/** Reads an invitation for one of the two, or gives null for anything else. `rumor` was read from a sealed message. */
export function parseInvitationRumor(rumor: Rumor, account: string): ChatInvitation | null {
  const { id, pubkey: sender, created_at: sentAt, content: link, tags } = rumor;
  const [to, invitation, ...more] = tags;
  if (to?.length !== 2 || invitation?.length !== 3 || more.length > 0) return null;
  const [[p, recipient = ''], [name, version, roomId = '']] = [to, invitation];
  if (p !== 'p' || name !== INVITATION_TAG || !isHexKey(roomId)) return null;
  if (!isHexKey(recipient) || recipient === sender || ![sender, recipient].includes(account)) return null;
  const isForTwo =
    version === VERSION.onNode
      ? isChatOnNode(nodeRoomFromLink(link, sentAt), roomId, privateChatPolicy(sender, recipient))
      : version === VERSION.onRelays && isChatLink(link, sender, recipient);
  return link.length <= LONGEST_LINK && isForTwo ? { id, sender, recipient, roomId, link, sentAt } : null;
}

const isChatOnNode = (node: NodeRoomDescriptor | null, roomId: string, policy: RoomPolicy): boolean =>
  node?.room === roomId && isSamePolicy(node.existing?.policy, policy);

function isChatLink(link: string, sender: string, recipient: string): boolean {
  try {
    const room = parseRoomLink(link);
    return room.invitation?.persistent === true && !room.pairingCode && otherInChat(room, sender) === recipient;
  } catch {
    return false;
  }
}
