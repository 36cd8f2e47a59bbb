/*
 * Makes and checks the signed evidence that a room has ended. The closure is signed by the room's
 * authority and has one accepted form, because maker and verifiers build its kind and tags with
 * the same helper. The receipt comes from the node, under its service key, and is only verified
 * here. The retirement is encrypted with the room's first key for those who hold it.
 */
import { hasExactly, isHexKey, isRecord, isWholeNumber } from '../check.ts';
import { wipe } from '../crypto/bytes.ts';
import { encryptNip44 } from '../crypto/nip44.ts';
import type { Seconds } from '../flow/clock.ts';
import { isSameTags, type NostrEvent, signEvent } from '../nostr/event.ts';
import { capExpirationTag } from '../room/events/expiration.ts';
import { KINDS } from '../room/kinds.ts';
import { deriveRoom } from '../room/room-keys.ts';
import { currentNodeDescriptor, type NodeRoomDescriptor } from './descriptor.ts';
import { serverOf } from './member-grant.ts';
import {
  AHEAD_SECONDS,
  CLOSURE_KIND,
  INVALID_EVIDENCE,
  isOperation,
  MONTH_SECONDS,
  RECEIPT_KIND,
  readCanonical,
  readNodeEvent,
  soleTag,
} from './node-event.ts';

/** The signed statement of a room's authority that the room is over. A node can only pass it on. */
export type NodeClosure = {
  readonly id: string;
  readonly sig: string;
  readonly createdAt: Seconds;
  /** 16 random bytes in hex, which identify the operation that ended the room. */
  readonly operation: string;
  /**
   * Follows from `createdAt` by adding `MONTH_SECONDS`; it cannot be chosen separately.
   */
  readonly expiration: number;
};

/** What a node says it has done. Nobody can check what it still stores. */
export type NodeCloseReceipt = {
  readonly operation: string;
  /** Whether the node has told the members. */
  readonly published: boolean;
  readonly eventsDeleted: number;
  /**
   * Equals the creation time of the receipt event, which `verifyNodeCloseReceipt` enforces.
   */
  readonly completedAt: number;
};

export type ClosureTerms = {
  readonly node: NodeRoomDescriptor;
  readonly authoritySk: Uint8Array;
  readonly operation: string;
  readonly now: Seconds;
};

const LONGEST_CLOSURE = 4096;
const LONGEST_RECEIPT = 8192;
const PROOF_FIELDS = ['id', 'sig', 'createdAt', 'operation', 'expiration'];
const RECEIPT_FIELDS = [
  'v',
  'operation',
  'published',
  'callsRevoked',
  'relayPurged',
  'eventsDeleted',
  'completedAt',
] as const;

export function createNodeClosure({ node, authoritySk, operation, now }: ClosureTerms): NostrEvent {
  const event = signEvent({ ...closureOf(node, operation, now), content: '' }, authoritySk);
  // The new event is put through the verifier at once, so a key that is not the authority's, a bad
  // operation or a descriptor that is no longer current throws here.
  if (!verifyNodeClosure(event, node, now)) throw new Error(INVALID_EVIDENCE);
  return event;
}

export function verifyNodeClosure(value: unknown, node: NodeRoomDescriptor, now: Seconds): NodeClosure | null {
  const event = currentNodeDescriptor(node, now) && readNodeEvent(value, LONGEST_CLOSURE);
  // The operation is the one tag value taken from the event itself. With it the full list of tags
  // is rebuilt and compared, so a missing, extra or altered tag is refused.
  const operation = event && soleTag(event, 'operation');
  if (!event || !isOperation(operation) || event.pubkey !== node.authority || event.content !== '') return null;
  const { id, sig, created_at: createdAt, kind, tags } = event;
  const expected = closureOf(node, operation, createdAt);
  if (kind !== expected.kind || !isSameTags(tags, expected.tags)) return null;
  const expiration = createdAt + MONTH_SECONDS;
  // The closure may be dated up to `AHEAD_SECONDS` in the future, for clocks that differ. It stops
  // counting at the very second it expires.
  return createdAt <= now + AHEAD_SECONDS && expiration > now ? { id, sig, createdAt, operation, expiration } : null;
}

/** A node leaves out every field that can be derived. */
export function nodeClosureFromProof(proof: unknown, node: NodeRoomDescriptor, now: Seconds): NodeClosure | null {
  if (!isRecord(proof) || !hasExactly(proof, PROOF_FIELDS) || !isWholeNumber(proof.createdAt)) return null;
  const { id, sig, createdAt, operation, expiration } = proof;
  if (!isOperation(operation)) return null;
  // Key, kind, tags and the empty content are filled in from the descriptor and the proof. The
  // signature fits only if these are exactly the values that were signed, so a proof for another
  // room fails in the verifier.
  const event = { id, sig, pubkey: node.authority, ...closureOf(node, operation, createdAt), content: '' };
  const closure = verifyNodeClosure(event, node, now);
  return closure?.expiration === expiration ? closure : null;
}

export function verifyNodeCloseReceipt(
  value: unknown,
  serviceKey: string,
  operation: string,
  now: Seconds,
): NodeCloseReceipt | null {
  const event = readNodeEvent(value, LONGEST_RECEIPT);
  if (event?.kind !== RECEIPT_KIND || event.pubkey !== serviceKey || !isHexKey(serviceKey)) return null;
  const { created_at: createdAt, tags } = event;
  const expiration = createdAt + MONTH_SECONDS;
  // Exactly two tags are allowed, and the next line requires them to be the operation and the
  // expiration.
  if (createdAt > now + AHEAD_SECONDS || expiration <= now || tags.length !== 2) return null;
  if (soleTag(event, 'operation') !== operation || soleTag(event, 'expiration') !== String(expiration)) return null;
  const fields = readCanonical(event.content, RECEIPT_FIELDS);
  if (fields?.v !== 1 || fields.operation !== operation || fields.completedAt !== createdAt) return null;
  const { published, callsRevoked, relayPurged, eventsDeleted } = fields;
  // The node must state that calls are revoked and the relay is purged, so these two are not
  // returned. `published` may be false and is passed on to the caller.
  if (typeof published !== 'boolean' || callsRevoked !== true || relayPurged !== true) return null;
  return isWholeNumber(eventsDeleted) && eventsDeleted >= 0
    ? { operation, published, eventsDeleted, completedAt: createdAt }
    : null;
}

/** The statement for holders of the room's first key. */
export function createNodeRetirement({
  node,
  authoritySk,
  operation,
  now,
  roomSecret,
}: ClosureTerms & { readonly roomSecret: Uint8Array }): NostrEvent {
  const { roomId, roomKey } = deriveRoom(roomSecret);
  const told = {
    v: 1,
    profile: 'quendle/v1/node-retirement',
    descriptor: node.event.id,
    operation,
    closed: true,
  };
  const tags = capExpirationTag(
    [
      ['d', roomId],
      ['expiration', String(now + MONTH_SECONDS)],
    ],
    node.endsAt,
  );
  // The key is needed until the text is encrypted and is wiped directly afterwards, before the
  // event is signed.
  const content = encryptNip44(JSON.stringify(told), roomKey);
  wipe(roomKey);
  return signEvent({ kind: KINDS.INVITATION_RETIREMENT, created_at: now, tags, content }, authoritySk);
}

/**
 * A change to a tag here also changes what `verifyNodeClosure` accepts, so closures that are
 * already signed would no longer pass.
 */
const closureOf = (node: NodeRoomDescriptor, operation: string, created_at: Seconds) => ({
  kind: CLOSURE_KIND,
  created_at,
  tags: [
    ['t', 'closed'],
    ['d', node.room],
    ['server', serverOf(node)],
    ['operation', operation],
    ['expiration', String(created_at + MONTH_SECONDS)],
  ],
});
