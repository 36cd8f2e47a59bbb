/*
 * Checks how an account takes over what it left among the shared records, one situation per test.
 * Each test fills a memory store through the shared list, prepares or opens accounts on it, and
 * then looks at who holds what. The order of the calls matters: preparing comes before the first
 * opening, and opening one account may already copy records into another one's list.
 */
import { expect, test, vi } from 'vitest';
import { toHex } from '../../../lib/crypto/bytes.ts';
import { publicKeyOf } from '../../../lib/crypto/nostr-keys.ts';
import { createRoomInvitation } from '../../../lib/room/invitations/invitation.ts';
import { deriveRoom } from '../../../lib/room/room-keys.ts';
import type { KeyValueStore } from '../../../lib/storage/key-value-store.ts';
import { createMemoryStore } from '../../../lib/storage/memory-store.ts';
import { readWirrelPairing, saveWirrelPairing } from './call-relay-pairing.ts';
import { changeDeviceKey, otherDeviceKeys, roomDeviceKey } from './device-records.ts';
import { keepAdmission } from './kept-admissions.ts';
import { guestBefore, participantKey } from './participant-key.ts';
import { leaveName, personName, savePersonName } from './person-name.ts';
import { loadSavedRoom, writeSavedRoom } from './saved-room.ts';
import { createSharedStore, type PersonStore } from './stores.ts';
import { openAccountRecords, prepareOwnRecords } from './take-over-rooms.ts';

const [ANN, BEN] = ['a'.repeat(64), 'b'.repeat(64)];
const roomSecret = new Uint8Array(32).fill(1);
/**
 * The id has to come from `roomSecret`, because the admission kept with that secret is looked up
 * by room id when the room moves.
 */
const { roomId } = deriveRoom(roomSecret);
const { invitation } = createRoomInvitation();
const ROOM = { link: 'https://example.com/', openedAt: 1, readAt: 0, readIds: [] };

/** A device on which Ann joined a room, while all people here shared one list. */
function createDevice(): KeyValueStore {
  const device = createMemoryStore();
  const shared = createSharedStore(device);
  writeSavedRoom(shared, { roomId, ...ROOM, joinedAs: ANN });
  shared.set(`quendle.device.${roomId}`, 'the key of this device');
  shared.set(`quendle.pending.${roomId}`, '[{"id":"unsent"}]');
  shared.set(`quendle.rotated-room.v1.${roomId}.${ANN}`, 'her access under the new key');
  keepAdmission(shared, invitation, { roomSecret }, 1);
  return device;
}

test('an account takes its rooms over whole, also when the program ends in between', () => {
  const names = createDevice().keys();
  expect(names).toHaveLength(5);
  // `last` is how many removals succeed before the program ends. At 2, the third removal throws,
  // after its record has been written to Ann's list, so that record lies in both places and the
  // next opening has to join the two. At 5 there is no interruption, only the plain run.
  for (let last = 0; last <= names.length; last++) {
    const device = createDevice();
    let removed = 0;
    const ending = {
      ...device,
      remove(key: string) {
        if (removed++ === last) throw new Error('The program has ended.');
        device.remove(key);
      },
    };
    if (last < names.length) expect(() => openAccountRecords(ending, ANN)).toThrow('ended');
    const own = openAccountRecords(device, ANN);
    // Nothing may be missing from Ann's list, and nothing may be left under the shared names.
    expect(names.filter((name) => own.get(name) === null)).toEqual([]);
    expect(names.filter((name) => device.get(name) !== null)).toEqual([]);
  }
});

test('a person who was in a room by name alone comes back as the same one, and no member can link the rooms of two personas', () => {
  const device = createMemoryStore();
  const shared = createSharedStore(device);
  const visitor = participantKey(shared, roomId, 1);
  writeSavedRoom(shared, { roomId, ...ROOM, joinedAs: publicKeyOf(visitor) });
  prepareOwnRecords(device, ANN);
  const [ann, ben] = [ANN, BEN].map((pubkey) => openAccountRecords(device, pubkey)) as [PersonStore, PersonStore];
  // The key is copied, not moved: the visitor who stays signed out and Ann both go on as the same
  // participant in this room.
  expect([participantKey(shared, roomId, 2), participantKey(ann, roomId, 2)]).toEqual([visitor, visitor]);

  // In a room that nobody has been in yet, each of the three lists makes its own key. A key in
  // common would tie the personas together.
  const keys = [shared, ann, ben].map((store) => toHex(participantKey(store, 'another room', 2)));
  expect(new Set(keys).size).toBe(3);
  expect(participantKey(ben, roomId, 3)).not.toEqual(visitor);
});

test('an account does not speak for a guest who was here while it was signed out, and speaks by name alone for itself', () => {
  const device = createMemoryStore();
  const shared = createSharedStore(device);
  savePersonName(shared, ANN, 'Ann');
  // Ann leaves before the guest's key is made. That order is what tells the takeover that the
  // visitor may be someone else.
  leaveName(shared, ANN);
  const guest = participantKey(shared, roomId, 1);
  savePersonName(shared, null, 'Gus');
  writeSavedRoom(shared, { roomId, ...ROOM, joinedAs: publicKeyOf(guest) });

  prepareOwnRecords(device, ANN);
  const own = openAccountRecords(device, ANN);
  // Ann's own name comes along, while Gus stays among the shared records.
  expect([personName(own, ANN), personName(own, null)]).toEqual(['Ann', null]);
  const herself = participantKey(own, roomId, 2);
  expect(herself).not.toEqual(guest);
  // The key she now uses by name alone is remembered as her earlier self in this room.
  expect(guestBefore(own, roomId, ANN)).toBe(publicKeyOf(herself));
});

test('two people who were in a room on one device each find it there, with what they have not sent, once they have their own records', () => {
  const device = createMemoryStore();
  const shared = createSharedStore(device);
  writeSavedRoom(shared, { roomId, ...ROOM, joinedAs: BEN });
  const bens = roomDeviceKey(shared, roomId, 1);
  shared.set(`quendle.draft.v1.${roomId}.${BEN}.1`, 'half written');
  shared.set(`quendle.pending.${roomId}`, '[{"id":"unsent"}]');
  changeDeviceKey(shared, roomId, { from: BEN, to: ANN });
  // This replaces Ben's entry in the shared room list. From here on, the device key that he left
  // behind is what still links him to the room.
  writeSavedRoom(shared, { roomId, ...ROOM, joinedAs: ANN });

  prepareOwnRecords(device, ANN);
  // Ann is opened first. Her opening copies the room to Ben before it moves the shared records to
  // her, since afterwards the shared list no longer has the room.
  const [ann, ben] = [ANN, BEN].map((pubkey) => openAccountRecords(device, pubkey)) as [PersonStore, PersonStore];
  expect([ann, ben].map((store) => loadSavedRoom(store, roomId)?.link)).toEqual([ROOM.link, ROOM.link]);
  expect(otherDeviceKeys(ben, roomId)).toEqual([bens]);
  // The name of this record tells nobody's key, so it may be Ben's as well, and he gets a copy.
  expect(ben.get(`quendle.pending.${roomId}`)).toContain('unsent');
  expect(ben.get(`quendle.draft.v1.${roomId}.${BEN}.1`)).toBe('half written');
  // Ben's draft was only copied when Ann was opened. The shared original goes when Ben is opened,
  // because its name holds his key.
  expect(shared.keys()).toEqual([]);
});

test('a photo that a persona set for another one stays theirs', () => {
  const device = createMemoryStore();
  const photo = `quendle.participant-photo.v1.${ANN}.${BEN}`;
  createSharedStore(device).set(photo, '{}');
  // Ben goes first, so a claim on every name that contains his key would show. For photos the
  // first key in the name decides, and that is Ann's.
  const [ben, ann] = [BEN, ANN].map((pubkey) => openAccountRecords(device, pubkey));
  expect([ben?.keys(), ann?.keys()]).toEqual([[], [photo]]);
});

test('the call relay that a person has paired comes along, though its name does not tell whose it is', () => {
  const device = createMemoryStore();
  const pairing = { v: 1, endpoint: 'https://node.example', id: 'p'.repeat(43), secretKey: BEN } as const;
  saveWirrelPairing(createSharedStore(device), ANN, pairing);
  // Ben is again opened first and has to leave the pairing where it is. The owner is found by
  // looking the pairing up for an account, not by its name.
  const [ben, ann] = [BEN, ANN].map((pubkey) => openAccountRecords(device, pubkey)) as [PersonStore, PersonStore];
  expect([readWirrelPairing(ben, BEN), readWirrelPairing(ann, ANN)]).toEqual([null, pairing]);
});

test('on a full device a persona opens all the same, and what could not move comes later', () => {
  const warn = vi.spyOn(console, 'warn').mockReturnValue();
  const device = createDevice();
  const names = device.keys();
  const set = () => {
    // The error has to be one that counts as a full disk, as any other is thrown on to the caller.
    throw new DOMException('The disk is full', 'QuotaExceededError');
  };
  expect(openAccountRecords({ ...device, set }, ANN).keys()).toEqual([]);
  // Each record is written to its new place before the old one is removed, so a failed write loses
  // nothing. The first failure stops the whole takeover, hence a single warning.
  expect([device.keys(), warn.mock.calls.length]).toEqual([names, 1]);
  expect(openAccountRecords(device, ANN).keys()).toHaveLength(names.length);
  warn.mockRestore();
});
