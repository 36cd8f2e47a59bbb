import type { Seconds } from '../../../../lib/flow/clock.ts';
import type { NodeRoomDescriptor } from '../../../../lib/home-node/descriptor.ts';
import type { RoomPolicy } from '../../../../lib/room/access/room-policy.ts';

/** The terms of a room on relays, which stay the same when it moves. */
export type RoomTerms = {
  readonly roomId: string;
  readonly authority: string | null;
  readonly endsAt: Seconds | null;
  readonly destruct: boolean;
  readonly policy: RoomPolicy | null;
};

/** Whether the descriptor speaks of this very room: the same people may be there, and for as long. */
export const nodeDestinationMatches = (
  { room, authority, endsAt, existing }: NodeRoomDescriptor,
  terms: RoomTerms,
): boolean =>
  existing !== undefined &&
  room === terms.roomId &&
  authority === terms.authority &&
  (endsAt ?? null) === terms.endsAt &&
  existing.destruct === terms.destruct &&
  isSamePolicy(existing.policy, terms.policy);

/**
 * Whether both lead to the same node. Two devices of the owner may each have moved the room there, and then all members go by
 * the same descriptor.
 */
export const isSameMove = (node: NodeRoomDescriptor, other: NodeRoomDescriptor): boolean =>
  [node, other].every(({ existing }) => existing !== undefined) &&
  node.room === other.room &&
  node.authority === other.authority &&
  node.origin === other.origin &&
  node.serviceKey === other.serviceKey;

export const isNewerNode = ({ event }: NodeRoomDescriptor, { event: before }: NodeRoomDescriptor): boolean =>
  event.created_at > before.created_at || (event.created_at === before.created_at && event.id > before.id);

export const isSamePolicy = (one: RoomPolicy | null | undefined, other: RoomPolicy | null | undefined): boolean =>
  spell(one) === spell(other);

/** Spells a policy in one way, however its link or descriptor is written. */
function spell(policy: RoomPolicy | null | undefined): string {
  if (!policy) return '';
  const { tier, admitted, members, agents, quiet = false } = policy;
  const inOrder = (keys?: readonly string[]) => keys && [...new Set(keys.map((key) => key.toLowerCase()))].sort();
  return JSON.stringify({ admitted: inOrder(admitted), agents, members: inOrder(members), quiet, tier });
}
