import { type NostrEvent, signEvent } from '../nostr/event.ts';
import {
  LONGEST_LIFETIME_SECONDS,
  NODE_ACCESS_KIND,
  NODE_SCOPES,
  type NodeGrant,
  type NodeScope,
  parseNodeAccessEvent,
} from './access-event.ts';

/** The side of whoever keeps the room. */

export type GrantTerms = {
  readonly roomId: string;
  readonly device: string;
  /** The host name. */
  readonly server: string;
  readonly scopes: readonly NodeScope[];
  /** With the scope `upload` alone, and always with it. */
  readonly bytes?: bigint | undefined;
  /** 16 random bytes in hex. */
  readonly grantId: string;
  readonly createdAt: number;
  readonly expiration: number;
  readonly status?: NodeGrant['status'];
};

export type ResetTerms = Pick<GrantTerms, 'roomId' | 'server' | 'createdAt'> & { readonly expiration?: number };

/** Each throws when the terms make no valid event. */
export function createNodeGrant(terms: GrantTerms, authoritySk: Uint8Array): NostrEvent {
  const { roomId, device, server, scopes, bytes, grantId, createdAt, expiration, status = 'active' } = terms;
  const tags = [
    ['t', 'grant'],
    ['grant', grantId],
    ['d', roomId],
    ['device', device],
    ['server', server],
    ...NODE_SCOPES.filter((scope) => scopes.includes(scope)).map((scope) => ['scope', scope]),
    ...(bytes === undefined ? [] : [['bytes', String(bytes)]]),
    ['status', status],
    ['expiration', String(expiration)],
  ];
  return signAccess(tags, createdAt, authoritySk);
}

/** Takes a grant back. */
export function createNodeRevocation(grant: NodeGrant, authoritySk: Uint8Array, createdAt: number): NostrEvent {
  if (createdAt <= grant.createdAt) throw new Error('a revocation must be later than the grant it revokes');
  return createNodeGrant({ ...grant, createdAt, status: 'revoked' }, authoritySk);
}

export function createNodeReset(terms: ResetTerms, authoritySk: Uint8Array): NostrEvent {
  const { roomId, server, createdAt, expiration = createdAt + LONGEST_LIFETIME_SECONDS } = terms;
  const tags = [
    ['t', 'reset'],
    ['d', roomId],
    ['server', server],
    ['expiration', String(expiration)],
  ];
  return signAccess(tags, createdAt, authoritySk);
}

function signAccess(tags: readonly string[][], created_at: number, authoritySk: Uint8Array): NostrEvent {
  const event = signEvent({ kind: NODE_ACCESS_KIND, created_at, tags, content: '' }, authoritySk);
  const result = parseNodeAccessEvent(event);
  if (!result.ok) throw new Error(`group grant event is not valid: ${result.reason}`);
  return event;
}
