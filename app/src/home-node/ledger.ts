import { isHexKey, isRecord, isWholeNumber } from '../../../lib/check.ts';
import { randomBytes, toHex } from '../../../lib/crypto/bytes.ts';
import { publicKeyOf } from '../../../lib/crypto/nostr-keys.ts';
import type { Seconds } from '../../../lib/flow/clock.ts';
import type { NodeRoomDescriptor } from '../../../lib/home-node/descriptor.ts';
import { MEMBER_SCOPES, readRoomAccess, STOPGAP_SECONDS, serverOf } from '../../../lib/home-node/member-grant.ts';
import { AHEAD_SECONDS, MONTH_SECONDS } from '../../../lib/home-node/node-event.ts';
import type { NodeGrant } from '../../../lib/node-grants/access-event.ts';
import { createNodeGrant, createNodeRevocation } from '../../../lib/node-grants/sign-access.ts';
import { type NostrEvent, readEvent, tagValue } from '../../../lib/nostr/event.ts';

/** Whose device may use the room's node, by the word of the room's authority. */
export type GrantedDevice = { readonly participant: string; readonly grant: NodeGrant };

/** What the keeper of a room on a node knows of its members. It knows no network. */
export interface NodeLedger {
  readonly members: readonly string[];
  /** When this computer last knew of all removals, on whichever computer the owner had made them. 0 where that was not noted. */
  readonly removalsKnownAt: Seconds;
  noteRemovalsKnown(now: Seconds): void;
  learn(people: readonly string[]): void;
  readonly grants: readonly GrantedDevice[];
  /** Lets a device in, or lets it stay for longer. Throws the sentence for the keeper. */
  admit(participant: string, device: string, now: Seconds): NodeGrant;
  /** Takes back all that those people had. Gives what the node has to hear. */
  remove(people: readonly string[], now: Seconds): readonly NodeGrant[];
  /** What has run out or soon would, made to last longer. */
  renew(now: Seconds): readonly NodeGrant[];
  /**
   * Takes a grant by which another computer of the room's owner has let the device in, or put it out. That makes no person a
   * member: whose device it is, only the device itself says, and it may carry another person's pass.
   */
  take(event: unknown, participant: string, now: Seconds): boolean;
  /**
   * A grant for a device that another computer of the owner has let in already, by one that is unknown here. The node does not get
   * it, and gives the device the other one.
   */
  stopgap(device: string, now: Seconds): NostrEvent;
  /** Drops a grant that this ledger has made, because another computer of the owner was quicker, whose grant is unknown here. */
  drop(grant: NodeGrant): void;
  /** The ledger as JSON, to be kept. */
  snapshot(now: Seconds): object;
}

const MOST_DEVICES = 5;
const MOST_ENTRIES = 4096;
/** With fewer entries, those that have run out stay as well: the clock may only be ahead. */
const MANY_ENTRIES = MOST_ENTRIES / 2;
const RENEWED_BEFORE_SECONDS = 10 * 24 * 60 * 60;

const TOO_MANY_DEVICES = 'They already use this room on five devices. One of those has to be unused for a month first.';
const OTHERS_DEVICE = 'This device belongs to somebody else in the room.';
const FULL = 'This room has as many devices as a node can hold.';

/** Goes on from what `snapshot` gave, which is checked anew. The caller wipes the key. */
export function createNodeLedger(node: NodeRoomDescriptor, authoritySk: Uint8Array, kept: unknown): NodeLedger {
  const members = new Set<string>();
  let removalsKnownAt = 0;
  /** The grants, by device. */
  const granted = new Map<string, GrantedDevice>();
  const isActive = ({ grant }: GrantedDevice, now: Seconds) => grant.status === 'active' && grant.expiration > now;
  /** It was signed while the clock here was ahead. The node takes no such thing, and has the one before. */
  const isFromAhead = ({ grant }: GrantedDevice, now: Seconds) => grant.createdAt > now + AHEAD_SECONDS;

  function learn(people: readonly string[]): void {
    for (const person of people) if (members.size < MOST_ENTRIES) members.add(person);
  }

  function put(participant: string, event: NostrEvent): NodeGrant {
    const grant = readGrant(event, node);
    if (!grant) throw new Error('A grant for a home node is not sound.');
    granted.set(grant.device, { participant, grant });
    return grant;
  }

  const sign = (device: string, grantId: string, createdAt: Seconds, lifetime = MONTH_SECONDS) =>
    createNodeGrant(
      {
        roomId: node.room,
        server: serverOf(node),
        scopes: MEMBER_SCOPES,
        device,
        grantId,
        createdAt,
        expiration: Math.min(createdAt + lifetime, node.endsAt ?? Number.POSITIVE_INFINITY),
      },
      authoritySk,
    );

  const isDue = (each: GrantedDevice, now: Seconds) =>
    isFromAhead(each, now) ||
    (each.grant.expiration <= now + RENEWED_BEFORE_SECONDS &&
      each.grant.expiration < (node.endsAt ?? Number.POSITIVE_INFINITY));

  function extend(each: GrantedDevice, now: Seconds): NodeGrant {
    const { device, grantId, createdAt } = each.grant;
    return put(each.participant, sign(device, grantId, isFromAhead(each, now) ? now : Math.max(now, createdAt + 1)));
  }

  function takeBack(each: GrantedDevice, now: Seconds): NodeGrant {
    const grant = isFromAhead(each, now) ? extend(each, now) : each.grant;
    return put(each.participant, createNodeRevocation(grant, authoritySk, Math.max(now, grant.createdAt + 1)));
  }

  if (isRecord(kept) && kept.descriptor === node.event.id) {
    const { members: people, grants } = kept;
    if (isWholeNumber(kept.removalsKnownAt)) removalsKnownAt = kept.removalsKnownAt;
    if (Array.isArray(people)) learn(people.filter(isHexKey));
    for (const each of Array.isArray(grants) ? grants : []) {
      const event = isRecord(each) && isHexKey(each.participant) ? readEvent(each.event) : null;
      const grant = event && readGrant(event, node);
      if (grant) granted.set(grant.device, { participant: each.participant, grant });
    }
  }

  return {
    get members() {
      return [...members];
    },
    get removalsKnownAt() {
      return removalsKnownAt;
    },
    noteRemovalsKnown(now) {
      removalsKnownAt = now;
    },
    learn,
    get grants() {
      return [...granted.values()];
    },
    admit(participant, device, now) {
      if ([publicKeyOf(authoritySk), node.serviceKey].includes(device)) throw new Error(OTHERS_DEVICE);
      const held = granted.get(device);
      const known = held && isActive(held, now) ? held : undefined;
      if (known && known.participant !== participant) throw new Error(OTHERS_DEVICE);
      const others = [...granted.values()].filter((each) => each.participant === participant && isActive(each, now));
      if (!known && others.length >= MOST_DEVICES) throw new Error(TOO_MANY_DEVICES);
      if (!known && granted.size >= MOST_ENTRIES) throw new Error(FULL);
      learn([participant]);
      if (known) return isDue(known, now) ? extend(known, now) : known.grant;
      return put(participant, sign(device, toHex(randomBytes(16)), now));
    },
    remove(people, now) {
      for (const person of people) members.delete(person);
      const theirs = [...granted.values()].filter((each) => people.includes(each.participant));
      // or they would be renewed
      for (const { grant } of theirs) if (grant.expiration <= now) granted.delete(grant.device);
      return theirs.filter((each) => isActive(each, now) || isFromAhead(each, now)).map((each) => takeBack(each, now));
    },
    renew: (now) =>
      [...granted.values()]
        .filter((each) => each.grant.status === 'active' && isDue(each, now))
        .map((each) => extend(each, now)),
    take(event, participant, now) {
      const access = readRoomAccess(event, node, now);
      if (access?.type !== 'grant') return false;
      const held = granted.get(access.device);
      const isKnown = held && !isFromAhead(held, now) && held.grant.createdAt >= access.createdAt;
      if (isKnown || (held && held.participant !== participant)) return false;
      granted.set(access.device, { participant, grant: access });
      return true;
    },
    stopgap: (device, now) => sign(device, toHex(randomBytes(16)), now, STOPGAP_SECONDS),
    drop({ device }) {
      granted.delete(device);
    },
    snapshot: (now) => ({
      v: 1,
      descriptor: node.event.id,
      removalsKnownAt,
      members: [...members],
      // neither a grant nor its end means anything once its time is over
      grants: [...granted.values()]
        .filter(({ grant }) => grant.expiration > now || granted.size < MANY_ENTRIES)
        .map(({ participant, grant }) => ({ participant, event: grant.event })),
    }),
  };
}

/** Reads a grant as it was while it held. */
function readGrant(event: NostrEvent, node: NodeRoomDescriptor): NodeGrant | null {
  const access = readRoomAccess(event, node, Math.max(0, Number(tagValue(event, 'expiration')) - 1));
  return access?.type === 'grant' ? access : null;
}
