import { isHexKey, isRecord, isWholeNumber } from '../check.ts';
import type { Seconds } from '../flow/clock.ts';
import { type NostrEvent, readEvent } from '../nostr/event.ts';
import { verifyEventUncached } from '../nostr/event-verifier.ts';
import { parseJson } from '../parse-json.ts';
import { isNodeAddress, normaliseWirrelEndpoint, parseNodeAddress } from './node-address.ts';

/** The access to a call-relay node that a room has. It travels in the room's call descriptors. */
export type CallAccess = {
  readonly v: 1;
  readonly endpoint: string;
  readonly token: string;
  readonly expiresAt: Seconds;
  /** The node's signed card. */
  readonly node?: NostrEvent;
  /** True when a member passes on the access of another one. */
  readonly relayed?: true;
};

/** The pairing with the person's own node, or with the relay on this computer. Both secrets are hex. */
export type NodePairing = {
  readonly v: 1;
  readonly endpoint: string;
  readonly id: string;
  readonly secretKey: string;
};

const NODE_CARD = 24_183;
const LONGEST_CARD = 2048;
const LONGEST_CARD_CONTENT = 256;
const MOST_CARD_TAGS = 8;
const AHEAD_SECONDS = 60;
const CARD_SECONDS = 600;
const STANDARD = ['{"profile":"wirrel-standard-v1","v":1}', '{"v":1,"profile":"wirrel-standard-v1"}'];
const PEER_ADDRESS = /^\[f[cd][\da-f:]+\]:3745$/;

export const isToken = (value: unknown): value is string => typeof value === 'string' && /^[\w-]{43}$/.test(value);

export function readCallAccess(value: unknown): CallAccess | null {
  if (!isRecord(value) || value.v !== 1 || !isToken(value.token) || !isEndpoint(value.endpoint)) return null;
  const { endpoint, token, expiresAt, relayed } = value;
  if (!isWholeNumber(expiresAt) || expiresAt < 0) return null;
  const card = readEvent(value.node);
  // the card may have been on its way for long, so it is judged by its own date
  const isSound = card && (readNodeAnnouncement(card, card.created_at) || readPeerCard(card, card.created_at));
  return {
    v: 1,
    endpoint: normaliseWirrelEndpoint(endpoint),
    token,
    expiresAt,
    ...(isSound && { node: card }),
    ...(relayed === true && { relayed }),
  };
}

export function readPairing(value: unknown): NodePairing | null {
  if (!isRecord(value) || value.v !== 1 || !isToken(value.id) || !isHexKey(value.secretKey)) return null;
  const { endpoint, id, secretKey } = value;
  return isEndpoint(endpoint) ? { v: 1, endpoint: normaliseWirrelEndpoint(endpoint), id, secretKey } : null;
}

/** A standard node serves every device that has access. Other nodes serve their owner alone. */
export function isStandardNode({ endpoint, node }: CallAccess): boolean {
  if (!isNodeAddress(endpoint) || !node) return false;
  return readNodeAnnouncement(node, node.created_at) !== null && node.pubkey === parseNodeAddress(endpoint).publicKey;
}

export const isPrivateNode = (access: CallAccess): boolean => isNodeAddress(access.endpoint) && !isStandardNode(access);

/** A node that other nodes can reach. */
export function readPeerCard(value: unknown, now: Seconds): NostrEvent | null {
  const card = readCard(value, now);
  const content = card && parseJson(card.content);
  if (!isRecord(content) || content.v !== 1 || content.profile !== 'wirrel-peer-v1') return null;
  return typeof content.address === 'string' && PEER_ADDRESS.test(content.address) ? card : null;
}

export function readNodeAnnouncement(value: unknown, now: Seconds): NostrEvent | null {
  const card = readCard(value, now);
  return card?.tags.length === 1 && STANDARD.includes(card.content) ? card : null;
}

function readCard(value: unknown, now: Seconds): NostrEvent | null {
  const card = readEvent(value);
  if (card?.kind !== NODE_CARD || JSON.stringify(card).length > LONGEST_CARD) return null;
  if (card.content.length > LONGEST_CARD_CONTENT || card.tags.length > MOST_CARD_TAGS) return null;
  const [expiration, ...more] = card.tags.filter(([name]) => name === 'expiration');
  if (expiration?.length !== 2 || more.length > 0 || !/^\d{1,15}$/.test(expiration[1] ?? '')) return null;
  const end = Number(expiration[1]);
  const isTimely =
    card.created_at <= now + AHEAD_SECONDS &&
    end > now &&
    end <= Math.min(now + CARD_SECONDS + AHEAD_SECONDS, card.created_at + CARD_SECONDS);
  return isTimely && verifyEventUncached(card) ? card : null;
}

function isEndpoint(value: unknown): value is string {
  try {
    return typeof value === 'string' && normaliseWirrelEndpoint(value) !== '';
  } catch {
    return false;
  }
}
