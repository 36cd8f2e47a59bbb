/*
 * Checks how a device keeps, replaces and uses the list of nodes that store a room's files. Lists
 * arrive from an invitation, unsigned, or from a statement signed by the room's authority, and
 * merging decides which one is worth saving. The store is in memory, so the saved text itself can
 * be compared and damaged.
 */
import { expect, test } from 'vitest';
import { signStatement } from '../../../../lib/chat/signed-statements.ts';
import { publicKeyOf } from '../../../../lib/crypto/nostr-keys.ts';
import { personInMemory } from '../../records/records-fixture.ts';
import {
  isUsableStorageNode,
  mergeStorageNodeList,
  readRoomStorageNodes,
  type StorageNodeList,
  saveRoomStorageNodes,
  signedStorageNodeList,
  storageNodeFor,
  storageNodeListFromInvitation,
} from './storage-node-list.ts';

const authoritySk = new Uint8Array(32).fill(1);
const authority = publicKeyOf(authoritySk);
const roomId = 'ab'.repeat(32);
/**
 * Spelled out here, so that a changed key, which would leave saved lists unfound, makes the test
 * fail.
 */
const KEY = `quendle.room-storage.v1.${roomId}`;
const [one, two] = ['https://one.example/group', 'https://two.example:8443'];
/**
 * 128 lower-case hex digits: right in form, which is all that reading and merging look at.
 */
const sig = 'ef'.repeat(64);

test('a device keeps where the room stores its files', () => {
  const store = personInMemory();
  const list = { nodes: [one], version: 2, sig };
  saveRoomStorageNodes(store, roomId, list);
  expect(store.get(KEY)).toBe(JSON.stringify(list));
  expect(readRoomStorageNodes(store, roomId)).toEqual(list);
  // An empty list is kept, since it says that the group took its storage back, while null means no
  // list. JSON drops the undefined signature.
  saveRoomStorageNodes(store, roomId, { nodes: [], version: 3 });
  expect(store.get(KEY)).toBe('{"nodes":[],"version":3}');
  expect(readRoomStorageNodes(store, roomId)).toEqual({ nodes: [], version: 3 });

  const damaged = [{ nodes: ['http://one.example'] }, { version: -1 }, { sig: sig.toUpperCase() }, { by: 'ann' }];
  for (const change of damaged) {
    store.set(KEY, JSON.stringify({ ...list, ...change }));
    expect(readRoomStorageNodes(store, roomId), JSON.stringify(change)).toBeNull();
  }
});

test('a list replaces an older one, and a signed one any that is not', () => {
  const plain: StorageNodeList = { nodes: [one, two], version: 2 };
  const signed = { ...plain, sig };
  // Name, saved list, incoming list, and what to save, null for nothing. Signatures are weighed
  // before versions: signed version 1 replaces unsigned 2, and unsigned 3 does not replace signed
  // 2. Versions count only between two lists that are both signed or both unsigned.
  const cases: [string, StorageNodeList | null, StorageNodeList, StorageNodeList | null][] = [
    ['first', null, plain, plain],
    ['newer', plain, { ...plain, nodes: [], version: 3 }, { ...plain, nodes: [], version: 3 }],
    ['newer and signed', signed, { ...signed, version: 3 }, { ...signed, version: 3 }],
    ['older', signed, { ...signed, version: 1 }, null],
    ['the same', plain, plain, null],
    ['now signed', plain, signed, signed],
    [
      'signed before its link was renewed',
      plain,
      { ...signed, nodes: [two], version: 1 },
      { ...signed, nodes: [two], version: 1 },
    ],
    ['of a link that was renewed later', signed, { nodes: [one], version: 3 }, null],
  ];
  for (const [name, current, incoming, merged] of cases) {
    expect(mergeStorageNodeList(current, incoming), name).toEqual(merged);
  }
});

test('a list comes with an invitation, or from the authority of the room', () => {
  expect(storageNodeListFromInvitation({ storage: [one], storageAt: 1_767_225_600 })).toEqual({
    nodes: [one],
    version: 1_767_225_600,
  });
  expect(storageNodeListFromInvitation({ storage: null, storageAt: null })).toBeNull();

  const operation = signStatement({ op: 'storage', nodes: [one, two], version: 4 }, roomId, authoritySk);
  const list = { nodes: [one, two], version: 4, sig: operation.sig };
  expect(signedStorageNodeList(operation, roomId, authority)).toEqual(list);
  // The signature covers the version, the nodes in their order and the room, so changing any of
  // them gives null, as does another authority's key.
  expect(signedStorageNodeList({ ...operation, version: 5 }, roomId, authority)).toBeNull();
  expect(signedStorageNodeList({ ...operation, nodes: [two, one] }, roomId, authority)).toBeNull();
  expect(signedStorageNodeList(operation, 'cd'.repeat(32), authority)).toBeNull();
  expect(signedStorageNodeList(operation, roomId, publicKeyOf(new Uint8Array(32).fill(2)))).toBeNull();
});

test('a file lies on the node whose address it has', () => {
  const hash = '12'.repeat(32);
  expect(storageNodeFor([one, two], `${two}/${hash}`, hash)).toBe(two);
  // The address must equal base, slash and hash exactly: a missing group path, an added ending or
  // another hash finds no node.
  for (const address of [`https://one.example/${hash}`, `${one}/${hash}.bin`, `${one}/${'34'.repeat(32)}`]) {
    expect(storageNodeFor([one, two], address, hash), address).toBeNull();
  }
  // The onion address fails in spite of https, and localhost because it lacks it.
  const bases = [one, `https://${'a2'.repeat(28)}.onion`, 'http://localhost:8080'];
  expect(bases.filter(isUsableStorageNode)).toEqual([one]);
});
