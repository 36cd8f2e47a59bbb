import { type Clock, nowSeconds } from '../../../lib/flow/clock.ts';
import type { OpenSocket } from '../../../lib/nostr/relay-client.ts';
import type { LargeRecordStore, LargeRecords } from '../../../lib/storage/large-records.ts';
import type { Person } from '../account/person.ts';
import { readNodeRoom, wipeNodeRoom } from '../records/node-rooms.ts';
import type { PoolView } from '../relays/pool-view.ts';
import { type NodeRoom, type NodeRoomNeeds, openNodeRoom } from './node-room.ts';

/** The rooms on home nodes with which this window is connected. */
export interface NodeRooms {
  /** Null where this device was not let in. It lives until the last share of its connection is closed. */
  open(person: Pick<Person, 'records' | 'account'>, roomId: string, participant: string): NodeRoom | null;
  /** What this device knows of the members of the rooms that the account keeps, by room. */
  ledgersOf(account: string): LargeRecords;
  /** Takes what this device knows of the room's people, if it keeps the room. */
  forget(roomId: string, account: string): Promise<void>;
  /** A share of the room's only relay, for callers that ask by the room's id. Null for a room that lives elsewhere. */
  pool(roomId: string): PoolView | null;
  /** The relays for nodes on which this device has no room yet. */
  readonly relays: NodeRoomNeeds['relays'];
  readonly requests: NodeRoomNeeds['requests'];
}

export type NodeRoomsNeeds = {
  readonly clock: Clock;
  readonly random: () => number;
  readonly load: typeof fetch;
  readonly openSocket: OpenSocket;
  readonly largeRecords: LargeRecordStore;
  readonly openRelays: NodeRoomNeeds['openRelays'];
};

export function createNodeRooms({
  clock,
  random,
  load,
  openSocket,
  largeRecords,
  openRelays,
}: NodeRoomsNeeds): NodeRooms {
  const open = new Map<string, NodeRoom>();
  const relays = { clock, random, openSocket };
  const requests = { clock, load };
  /** They grow with the room, so they lie apart from its keys. */
  const ledgersOf = (account: string) => largeRecords.of(account, 'node-keeper');

  return {
    open({ records, account }, roomId, participant) {
      const known = open.get(roomId);
      if (known?.participant === participant) return known;
      const record = readNodeRoom(records, roomId, participant, nowSeconds(clock));
      // one that is about to move there still lives elsewhere
      if (record?.phase !== 'active' || record.source?.activated === false) {
        wipeNodeRoom(record);
        return null;
      }
      const needs = {
        records,
        requests,
        relays,
        ledgers: ledgersOf(participant),
        openRelays,
        owner: () => account.current?.signer ?? null,
      };
      const room = openNodeRoom(needs, record, () => open.get(roomId) === room && open.delete(roomId));
      open.set(roomId, room);
      return room;
    },
    ledgersOf,
    async forget(roomId, account) {
      const ledgers = ledgersOf(account);
      if ((await ledgers.get(roomId)) !== null) await ledgers.write(new Map([[roomId, null]]));
    },
    relays,
    requests,
    pool: (roomId) => open.get(roomId)?.share() ?? null,
  };
}
