import type { Seconds } from '../flow/clock.ts';
import { type NodeAccess, type NodeGrant, type NodeScope, parseNodeAccessEvent } from '../node-grants/access-event.ts';
import type { NodeRoomDescriptor } from './descriptor.ts';
import { AHEAD_SECONDS } from './node-event.ts';

/** The exact rights of a member's device on the node of a room. */
export const MEMBER_SCOPES: readonly NodeScope[] = ['turn', 'relay-read', 'relay-write'];

/** No other grant is made for so short a time, except in a room that is about to end. */
export const STOPGAP_SECONDS = 120;

/** Whether the node has another grant for the device, which it gives to the device alone. */
export const isStopgap = ({ createdAt, expiration }: NodeGrant): boolean => expiration <= createdAt + STOPGAP_SECONDS;

export const serverOf = ({ origin }: Pick<NodeRoomDescriptor, 'origin'>): string => new URL(origin).hostname;

/** Reads any statement of the room's authority for this node, for whatever device. */
export function readRoomAccess(event: unknown, node: NodeRoomDescriptor, now: Seconds): NodeAccess | null {
  const result = parseNodeAccessEvent(event, { keepers: [node.authority], servers: [serverOf(node)], now });
  return result.ok && result.parsed.roomId === node.room ? result.parsed : null;
}

/** The grant with which the room's authority admits the device. Null for any other event. */
export function readMemberGrant(
  event: unknown,
  node: NodeRoomDescriptor,
  device: string,
  now: Seconds,
): NodeGrant | null {
  const grant = readRoomAccess(event, node, now);
  if (grant?.type !== 'grant') return null;
  const isWhole =
    grant.scopes.length === MEMBER_SCOPES.length && grant.scopes.every((it) => MEMBER_SCOPES.includes(it));
  const isFor = grant.device === device && device !== node.serviceKey;
  return grant.status === 'active' && isWhole && isFor ? grant : null;
}

/** Whether a grant can be used now. One that was signed while a clock was ahead is refused by the node until its time has come. */
export const isGrantValid = ({ createdAt, expiration }: NodeGrant, now: Seconds): boolean =>
  createdAt <= now + AHEAD_SECONDS && expiration > now;
