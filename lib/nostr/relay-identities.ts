import { isHexKey, isRecord } from '../check.ts';
import type { RelayIdentity } from './auth-socket.ts';
import type { EventSigner } from './event.ts';
import { normalizeRelayUrlOrText } from './relay-url.ts';

/** The identity with which a pool authenticates at a relay. */
export type RelayAuthenticationEntry = {
  readonly url: string;
  /** Null takes the permission back. */
  readonly identity: Pick<EventSigner, 'pubkey' | 'signEvent'> | null;
  /** Only for the relay of a home node. */
  readonly node?: RelayIdentity['node'];
};

/** By the relay's normalised address. Null stands for a permission that was taken back: such a relay is not dialled. */
export type RelayIdentities = ReadonlyMap<string, RelayIdentity | null>;

export const WITHDRAWN = 'Relay authentication permission withdrawn';

/** Throws the sentence that is shown. */
export function readIdentities(
  entries: readonly RelayAuthenticationEntry[],
  relays: readonly string[],
): RelayIdentities {
  const identities = new Map<string, RelayIdentity | null>();
  for (const { url, identity, node } of entries) {
    const relay = normalizeRelayUrlOrText(url);
    if (!relays.includes(relay) || identities.has(relay)) {
      throw new Error('Authentication must name one configured relay');
    }
    identities.set(relay, identity && readIdentity(identity, node));
  }
  return identities;
}

function readIdentity(identity: NonNullable<RelayAuthenticationEntry['identity']>, node: unknown): RelayIdentity {
  const { pubkey } = identity;
  if (!isHexKey(pubkey) || typeof identity.signEvent !== 'function') {
    throw new Error('Authentication needs an explicit signing identity');
  }
  const signEvent: RelayIdentity['signEvent'] = (event, signal) => identity.signEvent(event, signal);
  return { pubkey, signEvent, ...(node !== undefined && { node: readNode(node) }) };
}

function readNode(node: unknown): NonNullable<RelayIdentity['node']> {
  if (isRecord(node) && Object.keys(node).length === 2 && isHexKey(node.room)) {
    const { room, mode } = node;
    if (mode === 'room' || mode === 'ask') return { room, mode };
  }
  throw new Error('Node authentication needs an explicit room and door');
}
