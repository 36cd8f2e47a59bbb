import { toHex } from '../../../../lib/crypto/bytes.ts';
import { nowSeconds } from '../../../../lib/flow/clock.ts';
import { checkNodeAccess } from '../../../../lib/home-node/access.ts';
import {
  createNodeRoomDescriptor,
  type NodeRoomDescriptor,
  verifyNodeRoomDescriptor,
} from '../../../../lib/home-node/descriptor.ts';
import { postNodeGroupEvent } from '../../../../lib/home-node/hosting.ts';
import { MONTH_SECONDS } from '../../../../lib/home-node/node-event.ts';
import type { NodePairing } from '../../../../lib/home-node/pairing.ts';
import { NodeRequestError, sound } from '../../../../lib/home-node/request-error.ts';
import { localIdentity } from '../../../../lib/room/credentials/local-identity.ts';
import { readNodePairing } from '../../records/node-pairing.ts';
import {
  type NodeRoomRecord,
  pinNodeDeviceKey,
  readNodeRoom,
  removeNodeRoom,
  saveNodeRoom,
  wipeNodeRoom,
} from '../../records/node-rooms.ts';
import { saveRoomOwnerRecord } from '../../records/room-owner.ts';
import { createNodeLedger } from '../ledger.ts';
import { letSelfIn } from '../let-self-in.ts';
import { nodeDestinationMatches } from './match.ts';
import { type MovingRoom, recordOnNode, requestsOf } from './moving-room.ts';

const NOT_OWNER = 'The original room owner must pair their Quendle node first.';
const OTHER_NODE = 'A different destination is already saved for this room';
const TOO_LONG = 'A room that ends in more than a month cannot move to a Quendle node.';
const TOO_MANY = 'This room lists too many people for a Quendle node.';

/** Makes a place for the room on the person's node, and lets those in who are there now. May be tried again after a failure. */
export async function prepareMove(room: MovingRoom, authoritySk: Uint8Array): Promise<NodeRoomRecord> {
  const { session, person, page } = room;
  const { records } = person;
  const { participant } = session;
  const pairing = readNodePairing(records, participant);
  if (!pairing || person.account.current?.pubkey !== participant) throw new Error(NOT_OWNER);
  const kept = await keptDestination(room, pairing);
  const node = kept?.node ?? createDestination(room, pairing, authoritySk);
  if (!kept) {
    const begun = { ...recordOnNode(room, node), authoritySk: authoritySk.slice(), phase: 'creating' } as const;
    pinNodeDeviceKey(records, node, participant, begun.deviceSk);
    saveNodeRoom(records, begun, nowSeconds(page.clock));
    wipeNodeRoom(begun);
  }
  const record = sound(kept ?? readNodeRoom(records, node.room, participant, nowSeconds(page.clock)));
  const people = session.nextMembers().filter((each) => !session.isRemoved(each));
  const owner = { key: toHex(authoritySk), members: people, removed: [...session.removed] };
  saveRoomOwnerRecord(records, node.room, participant, owner);
  const own = await letSelfIn(requestsOf(room), record);
  await letOthersIn(room, own, authoritySk, people);
  return own;
}

/** What this device has begun before. A node that answers no more gives way to another one. */
async function keptDestination(room: MovingRoom, pairing: NodePairing): Promise<NodeRoomRecord | null> {
  const { session, access, person, page } = room;
  const { records } = person;
  const { roomId, participant } = session;
  const kept = readNodeRoom(records, roomId, participant, nowSeconds(page.clock));
  if (!kept) return null;
  const { node, grant = null, deviceSk } = kept;
  const isSameNode = node.serviceKey === pairing.serviceKey && node.origin === pairing.origin;
  if (isSameNode && access && nodeDestinationMatches(node, access)) return kept;
  const answers = checkNodeAccess(requestsOf(room).requests, node, grant, localIdentity(deviceSk)).then(
    () => true,
    (error) => !(error instanceof NodeRequestError && error.reason === 'unavailable'),
  );
  const isTaken = !isSameNode && (await answers);
  wipeNodeRoom(kept);
  if (isTaken) throw new Error(OTHER_NODE);
  removeNodeRoom(records, roomId, participant);
  return null;
}

function createDestination(
  { access, page }: MovingRoom,
  { origin, serviceKey, turnPorts }: NodePairing,
  authoritySk: Uint8Array,
): NodeRoomDescriptor {
  const now = nowSeconds(page.clock);
  const { roomId, endsAt, destruct, policy } = sound(access);
  if (endsAt !== null && endsAt > now + MONTH_SECONDS) throw new Error(TOO_LONG);
  const terms = {
    room: roomId,
    origin,
    serviceKey,
    existing: { destruct, ...(policy && { policy }) },
    ...(endsAt !== null && { endsAt }),
    ...(turnPorts && { turnPorts }),
  };
  try {
    return sound(verifyNodeRoomDescriptor(createNodeRoomDescriptor({ ...terms, now, authoritySk }), now));
  } catch (error) {
    throw policy?.members ? new Error(TOO_MANY, { cause: error }) : error;
  }
}

/**
 * The people who get the room's next key can follow at once then, whether or not a program of the owner runs. All others ask when they
 * follow, also those who are there: one may be a removed member under another name.
 */
async function letOthersIn(
  room: MovingRoom,
  { node, grant, participant }: NodeRoomRecord,
  authoritySk: Uint8Array,
  people: readonly string[],
): Promise<void> {
  const { session, page } = room;
  const now = nowSeconds(page.clock);
  const { requests } = requestsOf(room);
  const ledger = createNodeLedger(node, authoritySk, null);
  ledger.learn(people);
  ledger.take(grant?.event, participant, now);
  const leave = async (person: string, device: string) => {
    const given = ledger.admit(person, device, now);
    await postNodeGroupEvent(requests, node, given.event, localIdentity(authoritySk)).catch((error) => {
      ledger.drop(given);
      throw error;
    });
  };
  const others = new Map(session.relayDevices().map(({ device, participant }) => [device, participant]));
  const devices = [...others]
    .filter(([device, participant]) => device !== session.device && people.includes(participant))
    .map(([device, participant]) => leave(participant, device));
  const failed = (await Promise.allSettled(devices)).filter(({ status }) => status === 'rejected');
  if (failed.length > 0) console.warn('Some devices have to ask before they can follow a room to its node:', failed);
  await page.nodes.ledgersOf(participant).write(new Map([[node.room, JSON.stringify(ledger.snapshot(now))]]));
}
