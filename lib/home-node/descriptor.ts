import { hasOnly, isHexKey, isRecord, isWholeNumber } from '../check.ts';
import type { Seconds } from '../flow/clock.ts';
import { type NostrEvent, signEvent, type UnsignedEvent } from '../nostr/event.ts';
import { parseRoomPolicy, type RoomPolicy } from '../room/access/room-policy.ts';
import {
  AHEAD_SECONDS,
  DESCRIPTOR_KIND,
  INVALID_EVIDENCE,
  MONTH_SECONDS,
  readCanonical,
  readNodeEvent,
  soleTag,
} from './node-event.ts';
import { checkNodeHostOrigin, readTurnPorts, type TurnPorts, unusualPorts } from './origin.ts';

/** Says on which node a room is. Its authority signs this one event, which travels in the room's link. */
export type NodeRoomDescriptor = {
  readonly event: NostrEvent;
  readonly room: string;
  /** The key that keeps the room. */
  readonly authority: string;
  /** The node's https address. */
  readonly origin: string;
  /** The key with which the node signs. */
  readonly serviceKey: string;
  /** For a room that was on relays before. Absent for one that was made on the node. */
  readonly existing?: ExistingRoom;
  readonly endsAt?: Seconds;
  readonly turnPorts: TurnPorts;
  readonly relay: string;
  readonly iceUrls: readonly string[];
  readonly turnUrls: readonly string[];
};

export type ExistingRoom = { readonly destruct: boolean; readonly policy?: RoomPolicy };

/** The fields from which a descriptor is written. */
export type DescriptorTerms = {
  readonly room: string;
  readonly origin: string;
  readonly serviceKey: string;
  readonly existing?: { readonly destruct: boolean; readonly policy?: unknown };
  readonly endsAt?: Seconds | undefined;
  readonly turnPorts?: TurnPorts;
};

export const LONGEST_DESCRIPTOR = 4096;
const PROFILE = { made: 'quendle/v1/node-room', existing: 'quendle/v1/node-room-existing' } as const;
const ALWAYS = ['v', 'profile', 'room', 'node', 'service', 'calls', 'files'];
const SOMETIMES = ['ends', 'turnPorts', 'destruct', 'policy'];
const POLICY_FIELDS = ['tier', 'admitted', 'agents', 'members', 'quiet'];

/** Throws when the terms are invalid, for example when the list of members is too long. Tests pass `randomness`. */
export function createNodeRoomDescriptor(
  { now, authoritySk, ...terms }: DescriptorTerms & { readonly now: Seconds; readonly authoritySk: Uint8Array },
  randomness?: Uint8Array,
): NostrEvent {
  const event = signEvent(writeDescriptor(terms, now), authoritySk, randomness);
  if (!verifyNodeRoomDescriptor(event, now)) throw new Error(INVALID_EVIDENCE);
  return event;
}

/** The order of the fields is part of the format, and JSON leaves out undefined ones. */
export function writeDescriptor(
  { room, origin, serviceKey, existing, endsAt, turnPorts }: DescriptorTerms,
  created_at: Seconds,
): UnsignedEvent {
  const content = JSON.stringify({
    v: 1,
    profile: existing ? PROFILE.existing : PROFILE.made,
    room,
    node: origin,
    service: serviceKey,
    calls: 'relay-only',
    files: existing ? 'client' : 'off',
    destruct: existing?.destruct,
    policy: existing?.policy,
    ends: endsAt,
    turnPorts: turnPorts && unusualPorts(turnPorts),
  });
  const tags = [['d', room], ...(endsAt === undefined ? [] : [['expiration', String(endsAt)]])];
  return { kind: DESCRIPTOR_KIND, created_at, tags, content };
}

export function verifyNodeRoomDescriptor(value: unknown, now: Seconds, authority?: string): NodeRoomDescriptor | null {
  const event = readNodeEvent(value, LONGEST_DESCRIPTOR);
  if (event?.kind !== DESCRIPTOR_KIND || event.created_at > now + AHEAD_SECONDS) return null;
  if (authority !== undefined && authority !== event.pubkey) return null;
  const fields = readCanonical(event.content, ALWAYS, SOMETIMES);
  if (fields?.v !== 1 || fields.calls !== 'relay-only') return null;

  const { room, node, service, ends } = fields;
  const existing = readExisting(fields);
  const turnPorts = readTurnPorts(fields.turnPorts);
  if (existing === null || !turnPorts || !checkNodeHostOrigin(node)) return null;
  if (!isHexKey(room) || soleTag(event, 'd') !== room || !isHexKey(service) || service === event.pubkey) return null;
  if (event.tags.length !== (ends === undefined ? 1 : 2)) return null;
  if (ends !== undefined && !isEnd(ends, event, now)) return null;
  return {
    event,
    room,
    authority: event.pubkey,
    origin: node,
    serviceKey: service,
    ...(existing && { existing }),
    ...(ends !== undefined && { endsAt: ends }),
    turnPorts,
    ...addressesOf(node, turnPorts),
  };
}

/** The descriptor at this time. A valid one stays valid until its room ends. After that, its last second counts. */
export const currentNodeDescriptor = (
  { event, authority, endsAt = Number.POSITIVE_INFINITY }: NodeRoomDescriptor,
  now: Seconds,
): NodeRoomDescriptor | null => verifyNodeRoomDescriptor(event, Math.min(now, endsAt - 1), authority);

export const hostOf = ({ origin }: Pick<NodeRoomDescriptor, 'origin'>): string => new URL(origin).host;

const isEnd = (ends: unknown, event: NostrEvent, now: Seconds): ends is number =>
  isWholeNumber(ends) &&
  ends > now &&
  ends <= event.created_at + MONTH_SECONDS &&
  soleTag(event, 'expiration') === String(ends);

/** Undefined for a room that was made on the node. */
function readExisting(fields: Readonly<Record<string, unknown>>): ExistingRoom | undefined | null {
  const { profile, files, destruct } = fields;
  if (profile === PROFILE.made) {
    return files === 'off' && destruct === undefined && fields.policy === undefined ? undefined : null;
  }
  if (profile !== PROFILE.existing || files !== 'client' || typeof destruct !== 'boolean') return null;
  if (fields.policy === undefined) return { destruct };
  const policy = readPolicy(fields.policy);
  return policy && { destruct, policy };
}

function readPolicy(value: unknown): RoomPolicy | null {
  if (!isRecord(value) || !hasOnly(value, POLICY_FIELDS)) return null;
  try {
    return parseRoomPolicy(value);
  } catch {
    return null;
  }
}

function addressesOf(origin: string, { udpTcp, tls }: TurnPorts) {
  const { host } = new URL(origin);
  return {
    relay: `wss://${host}/events`,
    iceUrls: [`stun:${host}:${udpTcp}`],
    turnUrls: [
      `turn:${host}:${udpTcp}?transport=udp`,
      `turn:${host}:${udpTcp}?transport=tcp`,
      `turns:${host}:${tls}?transport=tcp`,
      // for networks in which only the port of https is open
      `turns:turn.${host}:443?transport=tcp`,
    ],
  };
}
