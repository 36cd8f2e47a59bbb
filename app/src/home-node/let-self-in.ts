import { publicKeyOf } from '../../../lib/crypto/nostr-keys.ts';
import { nowSeconds } from '../../../lib/flow/clock.ts';
import { grantAtNode } from '../../../lib/home-node/access.ts';
import type { NodeRoomDescriptor } from '../../../lib/home-node/descriptor.ts';
import { enrolNodeRoom, postNodeGroupEvent } from '../../../lib/home-node/hosting.ts';
import { isGrantValid } from '../../../lib/home-node/member-grant.ts';
import { NodeRequestError } from '../../../lib/home-node/request-error.ts';
import type { NodeRequestNeeds } from '../../../lib/home-node/signed-request.ts';
import type { NodeGrant } from '../../../lib/node-grants/access-event.ts';
import type { EventSigner } from '../../../lib/nostr/event.ts';
import { localIdentity } from '../../../lib/room/credentials/local-identity.ts';
import { readNodePairing } from '../records/node-pairing.ts';
import { type NodeRoomRecord, readNodeRoom, saveNodeRoom, wipeNodeRoom } from '../records/node-rooms.ts';
import { roomOwnerKey } from '../records/room-owner.ts';
import type { PersonStore } from '../records/stores.ts';
import { createNodeLedger } from './ledger.ts';

export type LetSelfInNeeds = {
  readonly records: PersonStore;
  readonly requests: NodeRequestNeeds;
  /** The node's owner, while their signer is here. On their other computers the node knows the room already. */
  owner(): EventSigner | null;
};

/** Lets this device into a room whose authority's key it has. No other device is asked. May be tried again after a failure. */
export async function letSelfIn(needs: LetSelfInNeeds, record: NodeRoomRecord): Promise<NodeRoomRecord> {
  const { records, requests } = needs;
  const { node, participant, deviceSk, authoritySk } = record;
  if (!authoritySk) throw new Error('Only whoever keeps this room can finish creating it.');
  const pairing = readNodePairing(records, participant);
  const owner = needs.owner();
  if (owner && pairing?.serviceKey === node.serviceKey) await enrolNodeRoom(requests, pairing, node, owner);

  const now = nowSeconds(requests.clock);
  // the node gives a device one grant, and another window may have just asked for it
  const latest = readNodeRoom(records, node.room, participant, now);
  const { phase, grant: held } = latest?.node.event.id === node.event.id ? latest : record;
  wipeNodeRoom(latest);
  const kept = held && isGrantValid(held, now) ? held : null;
  const grant = kept ?? createNodeLedger(node, authoritySk, null).admit(participant, publicKeyOf(deviceSk), now);
  // before it leaves: the answer may be lost
  saveNodeRoom(records, { ...record, phase, grant }, now);
  const given = await postNodeGroupEvent(requests, node, grant.event, localIdentity(authoritySk)).then(
    () => grant,
    (error) => {
      // the grant before may still hold there, for example when only this computer's clock was wrong
      if (!isRefused(error)) throw error;
      saveNodeRoom(records, { ...record, phase, grant: held }, now);
      return grantFromElsewhere(error, requests, record);
    },
  );
  const active = { ...record, phase: 'active', grant: given } as const;
  saveNodeRoom(records, active, nowSeconds(requests.clock));
  return active;
}

/**
 * Gets this device a new grant once its own has run out, which takes a month without a keeper. The key of the room's authority may
 * have come with the account. Null on the devices of other members, who have to ask.
 */
export async function letSelfInAgain(
  needs: LetSelfInNeeds,
  { room: roomId, authority }: NodeRoomDescriptor,
  participant: string,
): Promise<NodeGrant | null> {
  const { records, requests } = needs;
  const kept = readNodeRoom(records, roomId, participant, nowSeconds(requests.clock));
  const authoritySk = kept?.authoritySk ?? roomOwnerKey(records, { roomId, authority }, participant) ?? undefined;
  const record = kept && { ...kept, authoritySk };
  try {
    if (!record || !authoritySk) return null;
    // only a node that has lost its disk needs the account's signature again
    const entered = await letSelfIn({ ...needs, owner: () => null }, record).catch((error) => {
      if (isRefused(error) && error.code === 'unknown-room') return letSelfIn(needs, record);
      throw error;
    });
    return entered.grant ?? null;
  } finally {
    wipeNodeRoom(record);
  }
}

/**
 * Gets the grant of a device that was let in already: the device that moves a room lets in all that are there, also the owner's
 * others.
 */
async function grantFromElsewhere(
  error: unknown,
  requests: NodeRequestNeeds,
  { node, deviceSk }: NodeRoomRecord,
): Promise<NodeGrant> {
  if (!(error instanceof NodeRequestError && error.code === 'device-already-granted')) throw error;
  return grantAtNode(requests, node, localIdentity(deviceSk));
}

const isRefused = (error: unknown): error is NodeRequestError =>
  error instanceof NodeRequestError && error.reason === 'refused';
