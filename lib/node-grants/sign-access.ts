/*
 * Builds the signed events that grant, revoke or reset access to a node. Each builder turns its
 * terms into tags and passes them to one shared step, which signs the event and then reads it back
 * with the parser for access events. Terms that the parser rejects therefore throw, and no event
 * is returned for them. A revocation is built as the same grant with a later time and another
 * status.
 */
import type { Seconds } from '../flow/clock.ts';
import { type NostrEvent, signEvent } from '../nostr/event.ts';
import {
  LONGEST_LIFETIME_SECONDS,
  NODE_ACCESS_KIND,
  NODE_SCOPES,
  type NodeGrant,
  type NodeScope,
  parseNodeAccessEvent,
} from './access-event.ts';

/** Signs access events, for the room's keeper. */

export type GrantTerms = {
  readonly roomId: string;
  readonly device: string;
  /** The host name. */
  readonly server: string;
  readonly scopes: readonly NodeScope[];
  /** Present exactly with the scope `upload` alone. */
  readonly bytes?: bigint | undefined;
  /** 16 random bytes in hex. */
  readonly grantId: string;
  readonly createdAt: Seconds;
  readonly expiration: number;
  readonly status?: NodeGrant['status'];
};

/**
 * Carries no device, scopes or grant id. Without an expiration the longest lifetime applies.
 */
export type ResetTerms = Pick<GrantTerms, 'roomId' | 'server' | 'createdAt'> & { readonly expiration?: number };

/** Each function throws when the terms are invalid. */
export function createNodeGrant(terms: GrantTerms, authoritySk: Uint8Array): NostrEvent {
  const { roomId, device, server, scopes, bytes, grantId, createdAt, expiration, status = 'active' } = terms;
  // The scopes follow the order of NODE_SCOPES, whatever their order or repetition in the terms. A
  // scope outside that list is dropped here, so the parser never sees it. The test for undefined
  // still writes a `bytes` tag for 0n.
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

/** Revokes a grant. */
export function createNodeRevocation(grant: NodeGrant, authoritySk: Uint8Array, createdAt: Seconds): NostrEvent {
  // Equal times are refused too: a grant made at 100 cannot be revoked at 100, but can be at 101.
  if (createdAt <= grant.createdAt) throw new Error('a revocation must be later than the grant it revokes');
  // The spread keeps the grant id, device, scopes and expiration. The new time and status must
  // come after it, or the old ones would win.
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

function signAccess(tags: readonly string[][], created_at: Seconds, authoritySk: Uint8Array): NostrEvent {
  const event = signEvent({ kind: NODE_ACCESS_KIND, created_at, tags, content: '' }, authoritySk);
  // The check needs the finished event, so it runs after signing; the caller gets the event only
  // if it passes.
  const result = parseNodeAccessEvent(event);
  if (!result.ok) throw new Error(`group grant event is not valid: ${result.reason}`);
  return event;
}
