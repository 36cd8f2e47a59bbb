/*
 * Enrols a room on a paired node and posts the authority's events about its members. Both requests
 * check their arguments with `sound` before anything is sent, and count as done only when the node
 * answers with exactly `true`. The node's owner signs the first, the room's authority the second.
 */
import { nowSeconds, type Seconds } from '../flow/clock.ts';
import type { NodeAccess } from '../node-grants/access-event.ts';
import type { EventSigner, NostrEvent } from '../nostr/event.ts';
import { currentNodeDescriptor, type NodeRoomDescriptor } from './descriptor.ts';
import { MEMBER_SCOPES, readRoomAccess } from './member-grant.ts';
import { isSamePorts, readTurnPorts } from './origin.ts';
import { checkNodePairing, type NodePairing } from './pairing.ts';
import { sound } from './request-error.ts';
import { type NodeRequestNeeds, nodeRequest } from './signed-request.ts';

/** Requests of a room's keeper to the node. */

/** The node's owner adds a room to it. */
export async function enrolNodeRoom(
  needs: NodeRequestNeeds,
  pairing: NodePairing,
  node: NodeRoomDescriptor,
  owner: EventSigner,
): Promise<void> {
  const { origin, serviceKey, turnPorts } = sound(checkNodePairing(pairing, owner.pubkey));
  const { room, authority, existing, endsAt } = sound(currentNodeDescriptor(node, nowSeconds(needs.clock)));
  // The signed descriptor must name the node that was paired, with the same address, key and
  // ports, since the room's link leads people to what it names.
  const isThere = node.origin === origin && node.serviceKey === serviceKey;
  sound(isThere && isSamePorts(node.turnPorts, sound(readTurnPorts(turnPorts))));
  // The node learns only that the room existed before, not its policy or its `destruct` setting.
  const body = { room, authority, inviter: authority, ends: endsAt, existing: existing && true };
  const { enrolled } = await nodeRequest(needs, origin, '/node/v1/enrol', body, owner);
  sound(enrolled === true);
}

/** The room's authority sends a grant, the end of one, or the end of all. */
export async function postNodeGroupEvent(
  needs: NodeRequestNeeds,
  node: NodeRoomDescriptor,
  event: NostrEvent,
  authority: EventSigner,
): Promise<void> {
  const now = nowSeconds(needs.clock);
  sound(currentNodeDescriptor(node, now) && authority.pubkey === node.authority && readForRoom(event, node, now));
  const { accepted } = await nodeRequest(needs, node.origin, '/groups/v1/events', event, authority);
  sound(accepted === true);
}

function readForRoom(event: unknown, node: NodeRoomDescriptor, now: Seconds): NodeAccess | null {
  const access = readRoomAccess(event, node, now);
  // Only a grant has scopes to check, and one scope beyond a member's makes it null. An unreadable
  // event passes this line but is null already.
  const isMembers = access?.type !== 'grant' || access.scopes.every((scope) => MEMBER_SCOPES.includes(scope));
  return isMembers ? access : null;
}
