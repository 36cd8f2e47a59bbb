import { type NodeAccess, type NodeGrant, type NodeScope, parseNodeAccessEvent } from '../node-grants/access-event.ts';
import type { NodeRoomDescriptor } from './descriptor.ts';

/** What a member's device may do on the node of a room: no more, and no less. */
export const MEMBER_SCOPES: readonly NodeScope[] = ['turn', 'relay-read', 'relay-write'];

export const serverOf = ({ origin }: Pick<NodeRoomDescriptor, 'origin'>): string => new URL(origin).hostname;

/** What the room's authority has signed for this node, of whatever device. */
export function readRoomAccess(event: unknown, node: NodeRoomDescriptor, now: number): NodeAccess | null {
  const result = parseNodeAccessEvent(event, { keepers: [node.authority], servers: [serverOf(node)], now });
  return result.ok && result.parsed.roomId === node.room ? result.parsed : null;
}

/** The device's leave to be in the room, as the room's authority has signed it. Null for any other event. */
export function readMemberGrant(
  event: unknown,
  node: NodeRoomDescriptor,
  device: string,
  now: number,
): NodeGrant | null {
  const grant = readRoomAccess(event, node, now);
  if (grant?.type !== 'grant') return null;
  const isWhole =
    grant.scopes.length === MEMBER_SCOPES.length && grant.scopes.every((it) => MEMBER_SCOPES.includes(it));
  const isFor = grant.device === device && device !== node.serviceKey;
  return grant.status === 'active' && isWhole && isFor ? grant : null;
}
