import { toHex } from '../../../../lib/crypto/bytes.ts';
import { newSecretKey } from '../../../../lib/crypto/nostr-keys.ts';
import { nowSeconds, pause } from '../../../../lib/flow/clock.ts';
import {
  createNodeRoomDescriptor,
  type NodeRoomDescriptor,
  verifyNodeRoomDescriptor,
} from '../../../../lib/home-node/descriptor.ts';
import { shortNodeRoomLink } from '../../../../lib/home-node/link.ts';
import { NodeRequestError, sound } from '../../../../lib/home-node/request-error.ts';
import type { RoomPolicy } from '../../../../lib/room/access/room-policy.ts';
import { sanitiseDisplayName } from '../../../../lib/room/names.ts';
import { deriveRoom, generateRoomSecret } from '../../../../lib/room/room-keys.ts';
import { type LetSelfInNeeds, letSelfIn } from '../../home-node/let-self-in.ts';
import { isSamePolicy } from '../../home-node/move/match.ts';
import { NOT_PAIRED } from '../../home-node/own-pairing.ts';
import { readNodePairing } from '../../records/node-pairing.ts';
import { listNodeRooms, type NodeRoomRecord, nodeDeviceKey, saveNodeRoom } from '../../records/node-rooms.ts';
import { saveRoomOwnerRecord } from '../../records/room-owner.ts';
import { rememberRoom, setRoomKept } from '../../records/saved-rooms.ts';
import type { PersonStore } from '../../records/stores.ts';
import { accessToNode } from '../link/load-node-link.ts';
import type { CreatedRoom, NewRoom } from './create-room.ts';

export type CreateOnNodeNeeds = LetSelfInNeeds & {
  /** What stands before the "#" of a link. */
  readonly base: string;
  /** Whether the room stands in the person's list. */
  isListed(roomId: string): boolean;
};

/** With a policy, only the people whom it names may be there. */
export type RoomOnNode = Pick<NewRoom, 'name' | 'lifetime'> & { readonly policy?: RoomPolicy };

const TRIES = 3;
/** The room may end so much earlier or later than the person has chosen. */
const LATE_SECONDS = 300;
const AGAIN = { busy: 'Your node is busy. Trying again…', silent: 'Your node did not answer. Trying again…' };
const BUSY_PAUSE_MS = 20_000;
const PAUSE_MS = 3000;

/** Makes a room on the person's own node. One that was not finished is gone on with: the node may have it already. */
export async function createOnNode(
  needs: CreateOnNodeNeeds,
  room: RoomOnNode,
  signal: AbortSignal,
  say: (progress: string) => void,
): Promise<CreatedRoom> {
  for (let tries = 1; ; tries++) {
    signal.throwIfAborted();
    try {
      const { records, requests, base } = needs;
      const begun = unfinished(needs, room) ?? prepare(needs, room);
      keepAsOwner(records, begun, room);
      const record = await letSelfIn(needs, begun);
      const now = nowSeconds(requests.clock);
      const { node, name } = record;
      const link = shortNodeRoomLink(base, node.event, now);
      const access = accessToNode(record);
      const { roomId, endsAt, destruct } = access;
      rememberRoom(records, { roomId, link, name: name ?? null, openedAt: now, startsAt: now, endsAt, destruct });
      setRoomKept(records, roomId, true);
      return { access, link };
    } catch (error) {
      const mayPass =
        error instanceof NodeRequestError && error.reason === 'unavailable' && error.code !== 'too-many-rooms';
      if (!mayPass || tries === TRIES) throw error;
      say(error.status === 429 || error.status >= 500 ? AGAIN.busy : AGAIN.silent);
      await pause(needs.requests.clock, tries * (error.status === 429 ? BUSY_PAUSE_MS : PAUSE_MS));
      say('');
    }
  }
}

function ownNode({ owner, records }: CreateOnNodeNeeds) {
  const account = owner()?.pubkey;
  const pairing = account === undefined ? null : readNodePairing(records, account);
  if (!pairing) throw new Error(NOT_PAIRED);
  return pairing;
}

function unfinished(needs: CreateOnNodeNeeds, { name, lifetime, policy }: RoomOnNode): NodeRoomRecord | null {
  const { owner, serviceKey } = ownNode(needs);
  const now = nowSeconds(needs.requests.clock);
  const lastsAsLong = ({ endsAt }: NodeRoomDescriptor) =>
    endsAt === undefined || lifetime === null
      ? endsAt === undefined && lifetime === null
      : Math.abs(now + lifetime - endsAt) < LATE_SECONDS;
  // not one that is about to move there, nor one with people in it that has yet to let this computer in
  const isMeant = ({ phase, node, source }: NodeRoomRecord) =>
    phase === 'creating' &&
    !source &&
    !needs.isListed(node.room) &&
    node.serviceKey === serviceKey &&
    isSamePolicy(node.existing?.policy, policy) &&
    lastsAsLong(node);
  const found = listNodeRooms(needs.records, owner, now).find(isMeant);
  return found ? { ...found, name: sanitiseDisplayName(name) ?? undefined } : null;
}

function prepare(needs: CreateOnNodeNeeds, { name, lifetime, policy }: RoomOnNode): NodeRoomRecord {
  const { records, requests } = needs;
  const { owner: participant, origin, serviceKey, turnPorts } = ownNode(needs);
  const now = nowSeconds(requests.clock);
  const secret = generateRoomSecret();
  const { roomId: room } = deriveRoom(secret);
  const authoritySk = newSecretKey();
  const endsAt = lifetime === null ? undefined : now + lifetime;
  const terms = {
    room,
    origin,
    serviceKey,
    endsAt,
    ...(turnPorts && { turnPorts }),
    // only such a descriptor tells who may be there
    ...(policy && { existing: { destruct: false, policy } }),
  };
  const record: NodeRoomRecord = {
    node: sound(verifyNodeRoomDescriptor(createNodeRoomDescriptor({ ...terms, now, authoritySk }), now)),
    participant,
    secret,
    deviceSk: nodeDeviceKey(records, room, participant),
    authoritySk,
    phase: 'creating',
    epochHint: 0,
    startsAt: now,
    name: sanitiseDisplayName(name) ?? undefined,
  };
  // before the node hears of it: no other device has the key
  saveNodeRoom(records, record, now);
  return record;
}

/** Also for a room that was begun before: the program may have ended at that moment, and its maker would wait at the door of their own room. */
function keepAsOwner(records: PersonStore, { node, participant, authoritySk }: NodeRoomRecord, { policy }: RoomOnNode) {
  if (!authoritySk) return;
  const owner = { key: toHex(authoritySk), members: policy?.members ?? [], removed: [] };
  saveRoomOwnerRecord(records, node.room, participant, owner);
}
