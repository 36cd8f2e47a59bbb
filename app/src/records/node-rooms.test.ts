/*
 * Checks how rooms on a node, their device keys and the pairing with a node come back from a store
 * in memory. A device key has a record of its own, and saving a room reads the record back with
 * that key before anything is written, so the key has to be in the store first. Times are passed
 * in around the fixture's T, so no result hangs on the clock.
 */
import { expect, test } from 'vitest';
import {
  AUTHORITY,
  DAY,
  descriptorOf,
  grantFor,
  key,
  pubkey,
  ROOM,
  ROOM_SECRET,
  readGrant,
  T,
} from '../../../lib/home-node/home-node-fixture.ts';
import { createMemoryStore } from '../../../lib/storage/memory-store.ts';
import { SealedRecordError } from '../../../lib/storage/seal.ts';
import { readNodePairing, saveNodePairing } from './node-pairing.ts';
import {
  listNodeRooms,
  type NodeRoomRecord,
  nodeDeviceKey,
  pinNodeDeviceKey,
  readNodeRoom,
  saveNodeRoom,
} from './node-rooms.ts';
import { personInMemory } from './records-fixture.ts';
import { createSharedStore } from './stores.ts';

const ANN = pubkey(2);

/**
 * The device key is made in the given store, so the record can only be saved over the same data.
 */
function roomOf(store = personInMemory()) {
  const deviceSk = nodeDeviceKey(store, ROOM, ANN);
  const record: NodeRoomRecord = {
    node: descriptorOf({ endsAt: T + DAY }),
    participant: ANN,
    secret: ROOM_SECRET.slice(),
    deviceSk,
    authoritySk: key(AUTHORITY),
    phase: 'creating',
    epochHint: 0,
    startsAt: T,
    name: 'Choir',
  };
  return { store, record };
}

test('a room on a node is here from before the node knows it until long after its end', () => {
  const { store, record } = roomOf();
  saveNodeRoom(store, record, T);
  expect(readNodeRoom(store, ROOM, ANN, T)).toEqual(record);
  const grant = readGrant(grantFor(pubkey(5)));
  // The grant is for the device of key 5, but this store made a new key of its own.
  expect(() => saveNodeRoom(store, { ...record, phase: 'active', grant }, T)).toThrow('could not be saved');

  const other = personInMemory();
  // Saving a room does not write the device key, so the one that the grant names is put here
  // first.
  other.set(`quendle.node-device.v1.${ANN}.${ROOM}`, '05'.repeat(32));
  const member = { ...record, authoritySk: undefined, deviceSk: key(5), phase: 'active', grant } as const;
  saveNodeRoom(other, member, T);
  // The room ended 39 days before. Its descriptor is checked at its creation time, and the grant
  // one second before it expires.
  expect(listNodeRooms(other, ANN, T + 40 * DAY)).toEqual([member]);
  expect(readNodeRoom(other, ROOM, pubkey(3), T)).toBeNull();
});

// In the first case the reader succeeds with the stored device key, and the comparison with key 7
// fails. In the others the reader itself gives null.
test.each<[string, Partial<NodeRoomRecord>]>([
  ['of another device', { deviceSk: key(7) }],
  ['with another room’s secret', { secret: key(7) }],
  ['with another authority’s key', { authoritySk: key(7) }],
  ['that nobody has made yet, without its authority’s key', { authoritySk: undefined }],
  ['that never was on relays, but moved', { source: { link: 'https://a.example/#b', activated: true } }],
])('nothing is kept of a room %s', (_what, changes) => {
  const { store, record } = roomOf();
  const before = store.keys();
  expect(() => saveNodeRoom(store, { ...record, ...changes }, T)).toThrow('Node room recovery could not be saved');
  expect(store.keys()).toEqual(before);
});

test('a key that cannot be opened keeps its person out of no other room', () => {
  const memory = createMemoryStore();
  const { record } = roomOf(createSharedStore(memory));
  saveNodeRoom(createSharedStore(memory), record, T);
  // The room's own record still opens. The error comes while its device key is read, and costs the
  // list that room alone.
  const get = (name: string) => {
    if (name.startsWith('quendle.node-device.')) throw new SealedRecordError();
    return memory.get(name);
  };
  expect(listNodeRooms(createSharedStore({ ...memory, get }), ANN, T)).toEqual([]);
});

test('a device that follows its room to a node stays who it is', () => {
  const store = personInMemory();
  const moved = descriptorOf({ existing: { destruct: false } });
  pinNodeDeviceKey(store, moved, ANN, key(5));
  expect(nodeDeviceKey(store, ROOM, ANN)).toEqual(key(5));
  saveNodeRoom(store, { ...roomOf(store).record, node: moved }, T);
  // This throws only because the room was saved above: without a room record, the other key would
  // replace the pinned one.
  expect(() => pinNodeDeviceKey(store, moved, ANN, key(6))).toThrow('Another node device identity');
  expect(() => pinNodeDeviceKey(store, moved, ANN, key(AUTHORITY))).toThrow('Invalid room device identity');
  expect(() => pinNodeDeviceKey(store, descriptorOf(), ANN, key(5))).toThrow('not an existing-room');
});

test('a node is paired with one account', () => {
  const store = personInMemory();
  const pairing = { v: 1, origin: 'https://node.example', serviceKey: pubkey(9), owner: ANN } as const;
  saveNodePairing(store, pairing);
  expect([readNodePairing(store, ANN), readNodePairing(store, pubkey(3))]).toEqual([pairing, null]);
  for (const wrong of [
    { origin: 'https://nas.local' },
    { serviceKey: ANN },
    { turnPorts: { udpTcp: 3478, tls: 3478 } },
  ]) {
    // A pairing is checked when it is read, so the wrong ones are written straight under the
    // record's name.
    store.set(`quendle.node-pair.v1.${ANN}`, JSON.stringify({ ...pairing, ...wrong }));
    expect(readNodePairing(store, ANN)).toBeNull();
  }
});
