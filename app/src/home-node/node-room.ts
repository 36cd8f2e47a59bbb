import { nowSeconds, type Seconds } from '../../../lib/flow/clock.ts';
import { createListeners } from '../../../lib/flow/listeners.ts';
import type { NodeRoomDescriptor } from '../../../lib/home-node/descriptor.ts';
import { type NodeRelayNeeds, openNodeRoomRelay, type Pinned } from '../../../lib/home-node/room-relay.ts';
import type { NodeRequestNeeds } from '../../../lib/home-node/signed-request.ts';
import type { NodeGrant } from '../../../lib/node-grants/access-event.ts';
import type { EventSigner } from '../../../lib/nostr/event.ts';
import { localIdentity } from '../../../lib/room/credentials/local-identity.ts';
import type { LargeRecords } from '../../../lib/storage/large-records.ts';
import { keepDeviceKey } from '../records/device-records.ts';
import { type NodeRoomRecord, removeNodeRoom, renewNodeGrant, wipeNodeRoom } from '../records/node-rooms.ts';
import type { PersonStore } from '../records/stores.ts';
import { guardPool, type PoolView } from '../relays/pool-view.ts';
import { type AccessTracker, type NodeEnd, trackNodeAccess } from './access-tracker.ts';
import { letSelfInAgain } from './let-self-in.ts';

export type NodeRoomNeeds = {
  readonly records: PersonStore;
  readonly requests: NodeRequestNeeds;
  readonly relays: Omit<NodeRelayNeeds, 'allowed'>;
  /** The ledgers of the rooms that the person keeps, by room. */
  readonly ledgers: LargeRecords;
  /** Public ones, where a room was that has moved. */
  openRelays(relays: readonly string[]): PoolView;
  /** The person's account, while their signer is here. */
  owner(): EventSigner | null;
};

export type NodeRoomPool = PoolView & Pinned;

/** A room on a home node, as one person reaches it in this window: whether they have it open, or only see what is new there. */
export interface NodeRoom {
  readonly node: NodeRoomDescriptor;
  readonly participant: string;
  /** When the room was made here, or came to this computer with the account. */
  readonly startsAt: Seconds;
  /** Its link before it moved here, if it did. */
  readonly movedFrom: string | undefined;
  /** A copy, for the caller to wipe. */
  readonly secret: Uint8Array;
  readonly grant: NodeGrant;
  readonly access: AccessTracker;
  /** Signs as the device that the node knows. */
  readonly device: EventSigner;
  readonly needs: NodeRoomNeeds;
  /** One caller's share of the connection, which closes with the last. */
  share(): NodeRoomPool;
  /** Told when the node lets this device in again, or does not for now. */
  onReached(listener: (isReached: boolean, problem?: unknown) => void): () => void;
  onOver(listener: (end: NodeEnd) => void): () => void;
  /** The person is in the room. Gives the end of that. */
  attend(): () => void;
}

/**
 * Takes the keys of the record, and wipes them at the end. `closed` is told when this connection is of no more use to new
 * callers.
 */
export function openNodeRoom(needs: NodeRoomNeeds, record: NodeRoomRecord, closed: () => void): NodeRoom {
  const { records, requests } = needs;
  const { node, participant, deviceSk } = record;
  const { clock } = requests;
  const now = () => nowSeconds(clock);
  const device = localIdentity(deviceSk);
  const reached = createListeners<[isReached: boolean, problem?: unknown]>('node room');
  const over = createListeners<[NodeEnd]>('node room');
  let holders = 0;
  let attending = 0;
  let isReached = true;
  let wasSilent = false;
  if (!record.grant) throw new Error('Finish creating this room before entering.');
  let grant = record.grant;
  keepDeviceKey(records, node.room, deviceSk, now());

  const access = trackNodeAccess({
    requests,
    node,
    device,
    grant,
    isOpen: () => attending > 0,
    letSelfInAgain: (signal) =>
      letSelfInAgain({ records, requests: { ...requests, signal }, owner: needs.owner }, node, participant),
    renewed(next) {
      grant = next;
      renewNodeGrant(records, node.room, participant, next, now());
    },
    answered(isIn, problem) {
      wasSilent ||= !access.allowed();
      // what was asked meanwhile has not left, and a relay that has refused this device is not dialled by itself
      if (isIn && (wasSilent || relay.health()[0]?.authentication === 'failed')) {
        wasSilent = false;
        relay.reconnect();
      }
      if (isIn === isReached) return;
      isReached = isIn;
      reached.tell(isIn, problem);
    },
    over(end) {
      // the next time this device asks anew, as the same one
      if (end.state === 'reset') removeNodeRoom(records, node.room, participant);
      closed();
      over.tell(end);
    },
  });
  const relay = openNodeRoomRelay(node, device, 'room', { ...needs.relays, allowed: access.allowed });
  access.refresh();

  function leave(): void {
    holders -= 1;
    if (holders > 0) return;
    access.close();
    relay.close();
    wipeNodeRoom(record);
    closed();
  }

  return {
    node,
    participant,
    startsAt: record.startsAt,
    movedFrom: record.source?.link,
    get secret() {
      return record.secret.slice();
    },
    get grant() {
      return grant;
    },
    access,
    device,
    needs,
    share() {
      holders += 1;
      return Object.assign(guardPool(relay, leave), { pin: relay.pin });
    },
    onReached: reached.add,
    onOver: over.add,
    attend() {
      attending += 1;
      access.refresh();
      return () => {
        attending -= 1;
      };
    },
  };
}
