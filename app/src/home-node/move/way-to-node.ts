import { wipe } from '../../../../lib/crypto/bytes.ts';
import { nowSeconds } from '../../../../lib/flow/clock.ts';
import { checkNodeAccess } from '../../../../lib/home-node/access.ts';
import type { NodeRoomDescriptor } from '../../../../lib/home-node/descriptor.ts';
import { NodeRequestError } from '../../../../lib/home-node/request-error.ts';
import { localIdentity } from '../../../../lib/room/credentials/local-identity.ts';
import {
  type NodeRoomRecord,
  pinNodeDeviceKey,
  readNodeRoom,
  removeNodeRoom,
  wipeNodeRoom,
} from '../../records/node-rooms.ts';
import { askNode } from '../ask-node.ts';
import { letSelfIn } from '../let-self-in.ts';
import { type MovingRoom, recordOnNode, requestsOf } from './moving-room.ts';

export type WayNeeds = {
  /** Whoever keeps the room needs nobody to let this device in. */
  readonly authoritySk: Uint8Array | null;
  readonly signal: AbortSignal;
  /** The node is there. */
  answered(): void;
  /** Somebody has to let this device in. */
  asking(): void;
};

/** Lets this device in where its room has moved. Null when it has no business there any more. */
export async function findWayToNode(
  room: MovingRoom,
  node: NodeRoomDescriptor,
  { authoritySk, signal, answered, asking }: WayNeeds,
): Promise<NodeRoomRecord | null> {
  const { session, person, page } = room;
  const { records } = person;
  const { participant, roomId } = session;
  const { relays } = page.nodes;
  const now = nowSeconds(page.clock);
  const kept = readNodeRoom(records, roomId, participant, now);
  if (kept?.node.event.id === node.event.id && kept.phase === 'active' && (kept.grant?.expiration ?? 0) > now) {
    return kept;
  }
  wipeNodeRoom(kept);
  // one that was made here, before another device of the owner was quicker
  if (kept) removeNodeRoom(records, roomId, participant);
  const record = recordOnNode(room, node);
  const { deviceSk } = record;
  pinNodeDeviceKey(records, node, participant, deviceSk);
  const needs = requestsOf(room);
  if (authoritySk) return letSelfIn(needs, { ...record, authoritySk: authoritySk.slice(), phase: 'creating' });

  const requests = { ...needs.requests, signal };
  const access = await checkNodeAccess(requests, node, null, localIdentity(deviceSk)).catch((error) => {
    // a grant that ran out counts as none
    if (error instanceof NodeRequestError && error.reason !== 'unavailable') return null;
    throw error;
  });
  answered();
  if (access?.state === 'active') return { ...record, phase: 'active', grant: access.grant };
  if (access) return null;
  asking();
  const credential = await session.ensureCredential();
  const name = person.name(session) ?? 'Guest';
  const asked = { relays, requests, node, deviceSk, credential, name, signal, sent: answered };
  const { secret, grant } = await askNode(asked);
  wipe(secret);
  return { ...record, phase: 'active', grant };
}
