/*
 * Builds a home node in memory on a fake clock, together with the keys, descriptors and grants
 * that belong to it. Descriptors and, by default, grants are signed with the same authority key,
 * so they fit each other until a test changes a field. `nodeWithRoom` joins the parts in the order
 * the node needs: the owner claims it, the room is enrolled, then the grant is posted.
 */
import { createFakeClock } from '../../testing/fake-clock.ts';
import { createHomeNode, NODE_ORIGIN } from '../../testing/home-node.ts';
import type { NodeMood } from '../../testing/home-node-rooms.ts';
import { createRelayOnClock } from '../../testing/relay-on-clock.ts';
import { publicKeyOf } from '../crypto/nostr-keys.ts';
import { nowSeconds } from '../flow/clock.ts';
import { type NodeGrant, parseNodeAccessEvent } from '../node-grants/access-event.ts';
import { createNodeGrant } from '../node-grants/sign-access.ts';
import { localIdentity } from '../room/credentials/local-identity.ts';
import { deriveRoom } from '../room/room-keys.ts';
import { createNodeRoomDescriptor, type DescriptorTerms, verifyNodeRoomDescriptor } from './descriptor.ts';
import { enrolNodeRoom, postNodeGroupEvent } from './hosting.ts';
import { MEMBER_SCOPES } from './member-grant.ts';
import { claimNode, parseNodePairingLink } from './pairing.ts';

/** 2026-01-01, where the fake clock begins. */
export const T = 1_767_225_600;
export const DAY = 86_400;

/**
 * One number stands for one key pair, so the same number gives the same person in each test: 2 is
 * Ann and 3 is Ben.
 */
export const key = (byte: number) => new Uint8Array(32).fill(byte);
export const pubkey = (byte: number) => publicKeyOf(key(byte));

export const ROOM_SECRET = Uint8Array.from({ length: 32 }, (_, index) => index);
export const ROOM = deriveRoom(ROOM_SECRET).roomId;

export const AUTHORITY = 1;
const SERVICE = 9;
/**
 * `nodeWithRoom` replaces this service key with the paired node's, because enrolling compares the
 * two.
 */
export const terms = { room: ROOM, origin: NODE_ORIGIN, serviceKey: pubkey(SERVICE) };

/** A room whose authority has the key `AUTHORITY`. */
export function descriptorOf(changes: Partial<DescriptorTerms> = {}, now = T) {
  const event = createNodeRoomDescriptor({ ...terms, ...changes, now, authoritySk: key(AUTHORITY) });
  const node = verifyNodeRoomDescriptor(event, now);
  if (!node) throw new Error('The descriptor is not sound');
  return node;
}

export function grantFor(device: string, changes: Partial<Parameters<typeof createNodeGrant>[0]> = {}, by = AUTHORITY) {
  // Read before the spread below, so that the end moves with the start: a grant from T - 1 ends at
  // T - 1 + 30 days, unless `changes` sets its own end.
  const { createdAt = T } = changes;
  const expiration = createdAt + 30 * DAY;
  const fields = { roomId: ROOM, device, server: 'node.example', scopes: MEMBER_SCOPES, grantId: 'cd'.repeat(16) };
  return createNodeGrant({ ...fields, createdAt, expiration, ...changes }, key(by));
}

export function readGrant(event: unknown): NodeGrant {
  const result = parseNodeAccessEvent(event);
  if (!result.ok || result.parsed.type !== 'grant') throw new Error('This is no grant');
  return result.parsed;
}

/** Ann owns a node with a room, and Ben is a member of it. */
export async function nodeWithRoom() {
  const clock = createFakeClock();
  const now = () => nowSeconds(clock);
  const mood: NodeMood = {};
  // Relay and node need each other. The arrow reads `node` only when it is called, which must not
  // happen before the next statement has run.
  const relay = createRelayOnClock(clock, undefined, (signIn) => node.door(signIn));
  const node = createHomeNode({
    secret: key(7),
    origin: NODE_ORIGIN,
    now,
    mood,
    publish: relay.take,
    lose: relay.lose,
  });
  const needs = { clock, load: node.fetch as typeof fetch };
  const [ann, ben, authority] = [2, 3, AUTHORITY].map((byte) => localIdentity(key(byte))) as [Who, Who, Who];
  const pairing = await claimNode(needs, parseNodePairingLink(new URL(node.link()).hash, now()), ann);
  const room = descriptorOf({ serviceKey: pairing.serviceKey });
  await enrolNodeRoom(needs, pairing, room, ann);
  const grant = readGrant(grantFor(ben.pubkey));
  await postNodeGroupEvent(needs, room, grant.event, authority);
  return { clock, now, mood, relay, node, needs, ann, ben, authority, pairing, room, grant };
}

type Who = ReturnType<typeof localIdentity>;
