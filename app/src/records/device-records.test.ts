import { beforeEach, expect, test } from 'vitest';
import { toHex } from '../../../lib/crypto/bytes.ts';
import { signEvent } from '../../../lib/nostr/event.ts';
import {
  forgetOwnCredentials,
  forgetPasses,
  isPairedDevice,
  keepOwnCredential,
  keepPairedCredential,
  ownCredential,
  ownSealKeys,
  pairedCredential,
  roomDeviceKey,
} from './device-records.ts';
import { personInMemory } from './records-fixture.ts';
import type { PersonStore } from './stores.ts';

const T = 1_767_225_600;
const DAY = 24 * 60 * 60;
const MONTH = 30 * DAY;
const YEAR = 365 * DAY;
const [ROOM, OTHER] = ['a'.repeat(64), 'b'.repeat(64)];
const key = (digit: number) => new Uint8Array(32).fill(digit);
const credential = signEvent(
  { kind: 20460, created_at: T, tags: [['expiration', String(T + 100)]], content: '' },
  key(2),
);

let store: PersonStore;
beforeEach(() => {
  store = personInMemory();
});

test('a device key lives on for a year after each use, also while the person only opens other rooms', () => {
  const first = roomDeviceKey(store, ROOM, T);
  for (let month = 1; month < 12; month++) roomDeviceKey(store, OTHER, T + month * MONTH);
  expect(roomDeviceKey(store, ROOM, T + YEAR - 1)).toEqual(first);
  roomDeviceKey(store, OTHER, T + 2 * YEAR - 2);
  expect(roomDeviceKey(store, ROOM, T + 2 * YEAR - 2)).toEqual(first);
  roomDeviceKey(store, OTHER, T + 3 * YEAR);
  expect(roomDeviceKey(store, ROOM, T + 3 * YEAR + MONTH)).not.toEqual(first);
});

test('a clock that is a year ahead for some weeks makes this device no stranger in its rooms', () => {
  const [first, other] = [ROOM, OTHER].map((room) => roomDeviceKey(store, room, T));
  expect(roomDeviceKey(store, ROOM, T + YEAR)).toEqual(first);
  expect(roomDeviceKey(store, ROOM, T + YEAR + MONTH - 1)).toEqual(first);
  expect(roomDeviceKey(store, OTHER, T + DAY)).toEqual(other);
  // what was found while the clock was ahead counts for nothing later
  roomDeviceKey(store, ROOM, T + YEAR + DAY);
  expect(roomDeviceKey(store, OTHER, T + YEAR + DAY + 1)).toEqual(other);
});

test('a credential is gone once it has run out; that it was a paired one, and the seal keys of an own one, stay', () => {
  keepPairedCredential(store, ROOM, credential);
  expect([pairedCredential(store, ROOM, T + 99), pairedCredential(store, ROOM, T + 100)]).toEqual([credential, null]);
  expect([isPairedDevice(store, ROOM), isPairedDevice(store, OTHER)]).toEqual([true, false]);
  keepOwnCredential(store, ROOM, credential, key(3));
  expect(ownCredential(store, ROOM, T + 99)).toEqual(credential);
  expect(ownCredential(store, ROOM, T + 100)).toBeNull();
  expect(ownCredential(store, ROOM, T)).toBeNull();
  expect(ownSealKeys(store, ROOM)).toEqual([key(3)]);
});

test('the last 128 seal keys are kept, oldest first, each once', () => {
  for (let digit = 1; digit <= 130; digit++) keepOwnCredential(store, ROOM, credential, key(digit));
  keepOwnCredential(store, ROOM, credential, key(5));
  const kept = ownSealKeys(store, ROOM);
  expect(kept).toHaveLength(128);
  expect([kept[0], kept.at(-1)]).toEqual([key(3), key(5)]);
  expect(new Set(kept.map(toHex)).size).toBe(128);
});

test('a person who signs out leaves no credential in any room, and takes none of another person along', () => {
  for (const room of [ROOM, OTHER]) keepOwnCredential(store, room, credential, key(3));
  forgetOwnCredentials(store, ROOM);
  expect([ownCredential(store, ROOM, T), ownCredential(store, OTHER, T)]).toEqual([null, credential]);
  keepPairedCredential(store, ROOM, credential);
  forgetPasses(store, OTHER);
  expect([ownCredential(store, OTHER, T), pairedCredential(store, ROOM, T)]).toEqual([null, credential]);
  forgetPasses(store, credential.pubkey);
  expect(store.keys()).toEqual([]);
});
