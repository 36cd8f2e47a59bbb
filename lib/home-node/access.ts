import { isRecord, isWholeNumber } from '../check.ts';
import { nowSeconds, type Seconds } from '../flow/clock.ts';
import type { NodeGrant, NodeReset } from '../node-grants/access-event.ts';
import type { EventSigner } from '../nostr/event.ts';
import { type NodeClosure, nodeClosureFromProof } from './closure.ts';
import { currentNodeDescriptor, type NodeRoomDescriptor } from './descriptor.ts';
import { readMemberGrant, readRoomAccess } from './member-grant.ts';
import { AHEAD_SECONDS, isToken, MONTH_SECONDS } from './node-event.ts';
import { sound } from './request-error.ts';
import { type NodeAnswer, type NodeRequestNeeds, nodeRequest } from './signed-request.ts';

/**
 * A device's access to the node of a room. All states but the first and the last come from statements that the room's authority
 * has signed.
 */
export type NodeAccess =
  | { readonly state: 'ended' }
  | { readonly state: 'closed'; readonly closure: NodeClosure }
  | { readonly state: 'reset'; readonly reset: NodeReset }
  | { readonly state: 'removed'; readonly grant: NodeGrant }
  | ActiveNodeAccess;

export type ActiveNodeAccess = {
  readonly state: 'active';
  readonly grant: NodeGrant;
  readonly offer: CallOffer;
  /** The node forwards no more calls now. Null when it does not say. */
  readonly callsFull: boolean | null;
};

/** A token that the node exchanges for a login to its TURN server. */
export type CallOffer = { readonly token: string; readonly expiresAt: Seconds };

/**
 * `known` is the newest grant of this device. Null accepts any grant, which only rooms that were on relays before need. An old
 * statement cannot be replayed: a reset or an end from before that grant is ignored.
 */
export async function checkNodeAccess(
  needs: NodeRequestNeeds,
  node: NodeRoomDescriptor,
  known: NodeGrant | null,
  device: EventSigner,
): Promise<NodeAccess> {
  const before = nowSeconds(needs.clock);
  const { room, origin, existing, endsAt } = sound(currentNodeDescriptor(node, before));
  if (endsAt !== undefined && endsAt <= before) return { state: 'ended' };
  sound(known ?? existing);
  const answer = await nodeRequest(needs, origin, '/node/v1/access', { room, grant: known?.grantId }, device);
  return sound(readAccess(answer, node, known, device.pubkey, nowSeconds(needs.clock)));
}

/** The grant by which another computer of the room's keeper has let this device in. */
export async function grantAtNode(
  needs: NodeRequestNeeds,
  node: NodeRoomDescriptor,
  device: EventSigner,
): Promise<NodeGrant> {
  const { event } = await nodeRequest(needs, node.origin, '/node/v1/access', { room: node.room }, device);
  return sound(readMemberGrant(event, node, device.pubkey, nowSeconds(needs.clock)));
}

function readAccess(
  { state, proof, event, offer, callCapacity }: NodeAnswer,
  node: NodeRoomDescriptor,
  known: NodeGrant | null,
  device: string,
  now: Seconds,
): NodeAccess | null {
  if (state === 'closed') {
    const closure = nodeClosureFromProof(proof, node, now);
    return closure && { state, closure };
  }
  const access = readRoomAccess(event, node, now);
  if (!access) return null;
  const isNews = access.createdAt >= (known?.createdAt ?? 0);
  if (access.type === 'reset') return state === 'reset' && isNews ? { state, reset: access } : null;
  if (access.device !== device || (known && access.grantId !== known.grantId)) return null;
  if (state === 'removed') return access.status === 'revoked' && isNews ? { state, grant: access } : null;

  const grant = state === 'active' ? readMemberGrant(event, node, device, now) : null;
  const calls = grant && readOffer(offer, node.origin, now);
  return grant && calls && { state: 'active', grant, offer: calls, callsFull: readFull(callCapacity) };
}

function readOffer(value: unknown, origin: string, now: Seconds): CallOffer | null {
  if (!isRecord(value) || value.v !== 1 || value.endpoint !== origin || !isToken(value.token)) return null;
  const { token, expiresAt } = value;
  const isTimely = isWholeNumber(expiresAt) && expiresAt > now && expiresAt <= now + MONTH_SECONDS + AHEAD_SECONDS;
  return isTimely ? { token, expiresAt } : null;
}

const readFull = (value: unknown): boolean | null =>
  isRecord(value) && value.v === 1 && typeof value.full === 'boolean' ? value.full : null;
