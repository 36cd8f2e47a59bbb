/*
 * Fetches a short login to the TURN server of a room's node for an admitted device. Descriptor,
 * offer and grant are checked before the signed request leaves, and the answer is judged by a
 * fresh reading of the clock. It must stay within the TURN addresses of the descriptor and the
 * time for which access was granted.
 */
import { isWholeNumber } from '../check.ts';
import { nowSeconds, type Seconds } from '../flow/clock.ts';
import type { EventSigner } from '../nostr/event.ts';
import type { ActiveNodeAccess } from './access.ts';
import { currentNodeDescriptor, type NodeRoomDescriptor } from './descriptor.ts';
import { readMemberGrant } from './member-grant.ts';
import { AHEAD_SECONDS } from './node-event.ts';
import { sound } from './request-error.ts';
import { type NodeAnswer, type NodeRequestNeeds, nodeRequest } from './signed-request.ts';

/** A login to a node's TURN server for this device, valid for five minutes. */
export type NodeTurnCredentials = {
  readonly urls: readonly string[];
  readonly username: string;
  readonly credential: string;
  readonly expiresAt: Seconds;
  readonly accessExpiresAt: Seconds;
};

const LOGIN_SECONDS = 300;
const MOST_URLS = 4;

export async function nodeTurnCredentials(
  needs: NodeRequestNeeds,
  node: NodeRoomDescriptor,
  { grant, offer }: ActiveNodeAccess,
  device: EventSigner,
): Promise<NodeTurnCredentials> {
  const before = nowSeconds(needs.clock);
  const current = sound(currentNodeDescriptor(node, before));
  // The grant's event is read anew for this room, device and time, instead of relying on its
  // stored fields.
  sound(offer.expiresAt > before && readMemberGrant(grant.event, current, device.pubkey, before));
  const answer = await nodeRequest(needs, node.origin, '/v1/credentials', { grant: offer.token }, device);
  const latest = Math.min(grant.expiration, node.endsAt ?? Number.POSITIVE_INFINITY);
  return sound(readCredentials(answer, node, latest, nowSeconds(needs.clock)));
}

function readCredentials(answer: NodeAnswer, node: NodeRoomDescriptor, latest: Seconds, now: Seconds) {
  // Without `issuedAt` the login counts as issued now.
  const { urls, username, credential, expiresAt, accessExpiresAt, issuedAt = now } = answer;
  if (!Array.isArray(urls) || urls.length < 1 || urls.length > MOST_URLS || new Set(urls).size < urls.length)
    return null;
  // otherwise a node could send this device to other servers, which would learn its address
  if (!urls.every((url) => node.turnUrls.includes(url))) return null;
  if (!isWholeNumber(issuedAt) || issuedAt < now - LOGIN_SECONDS || issuedAt > now + AHEAD_SECONDS) return null;
  // The lifetime is counted from the issue, not from now: if it is 1000 and the login was issued
  // at 900, it may end from 1001 to 1200.
  if (!isWholeNumber(expiresAt) || expiresAt <= now || expiresAt > issuedAt + LOGIN_SECONDS) return null;
  if (typeof username !== 'string' || !/^\d{1,12}:[0-9a-f]{24}$/.test(username)) return null;
  // The name starts with the end of the login, so for an `expiresAt` of 1200 it must begin with
  // `1200:`.
  if (Number(username.split(':', 1)[0]) !== expiresAt) return null;
  // This is the Base64 form of exactly 20 bytes.
  if (typeof credential !== 'string' || !/^[A-Za-z\d+/]{27}=$/.test(credential)) return null;
  // The login must not outlive the access, nor the access the grant or the room.
  if (!isWholeNumber(accessExpiresAt) || accessExpiresAt < expiresAt || accessExpiresAt > latest) return null;
  return { urls: urls as readonly string[], username, credential, expiresAt, accessExpiresAt };
}
