import { expect, test, vi } from 'vitest';
import { NO_ARCHIVE } from '../../../../lib/chat/archive-port.ts';
import { watchRoomName } from '../../../../lib/chat/room-name.ts';
import { randomBytes, toHex } from '../../../../lib/crypto/bytes.ts';
import { publicKeyOf } from '../../../../lib/crypto/nostr-keys.ts';
import { nowSeconds } from '../../../../lib/flow/clock.ts';
import { invitationOf } from '../../../../lib/home-node/any-link.ts';
import type { NostrEvent } from '../../../../lib/nostr/event.ts';
import type { RoomPolicy } from '../../../../lib/room/access/room-policy.ts';
import { generateDeviceKeys, localIdentity } from '../../../../lib/room/credentials/local-identity.ts';
import { roomInvitation } from '../../../../lib/room/invitations/invitation.ts';
import { encodeInvitationRetirement } from '../../../../lib/room/invitations/retirement.ts';
import { ROOM_EVENT_KINDS } from '../../../../lib/room/kinds.ts';
import { encodeRoomLink } from '../../../../lib/room/links/room-link.ts';
import { ONLY_DESK } from '../../../../lib/session/keeper/desk.ts';
import { createPerson } from '../../../../lib/session/person-fixture.ts';
import { authoritySk, createWorld, roomId, secret } from '../../../../lib/session/session-fixture.ts';
import { createMemoryStore } from '../../../../lib/storage/memory-store.ts';
import { createAccountContext } from '../../account/account-context.ts';
import { createAccountMemory } from '../../account/remembered-account.ts';
import { changeDeviceKey, keepOwnCredential, roomDeviceKey } from '../../records/device-records.ts';
import { readRoomEpochRecord } from '../../records/epoch-records.ts';
import { keepAdmission } from '../../records/kept-admissions.ts';
import { deviceInMemory, personInMemory } from '../../records/records-fixture.ts';
import { saveRoomOwnerRecord } from '../../records/room-owner.ts';
import { readRoomPeople } from '../../records/room-people.ts';
import { loadSavedRoom } from '../../records/saved-room.ts';
import { markRoomJoined, rememberRoom } from '../../records/saved-rooms.ts';
import type { PoolView } from '../../relays/pool-view.ts';
import { watchSavedRoom } from './watch-saved-room.ts';

/** Ann keeps the room, and Ben was in it once. */
async function setUp() {
  const world = createWorld();
  const { clock, relay } = world;
  const store = personInMemory();
  const now = nowSeconds(clock);
  const invitation = roomInvitation(randomBytes(32), publicKeyOf(authoritySk), true);
  const remember = (policy: RoomPolicy | null) => {
    const room = { invitation, policy, relays: ['wss://a.example'], iceUrls: [] };
    rememberRoom(store, { roomId, link: encodeRoomLink('https://rooms.example/j/', room), openedAt: now });
  };
  remember(null);

  const deviceSk = roomDeviceKey(store, roomId, now);
  const retainCredential = async (credential: NostrEvent, sealSk: Uint8Array) =>
    keepOwnCredential(store, roomId, credential, sealSk);
  const ann = createPerson(world, 'Ann', { room: { authoritySk } });
  const ben = createPerson(world, 'Ben', { device: { deviceSk }, person: { retainCredential } });
  await ann.comes();
  await ben.comes();
  await ben.goes();
  markRoomJoined(store, roomId, now, ben.pubkey);

  const pool = vi.fn(() => relay.connect() as PoolView);
  const [resaved, ended] = [vi.fn(), vi.fn()];
  const saved = () => loadSavedRoom(store, roomId);
  const watch = () => {
    const room = saved();
    if (!room) throw new Error('The room is not saved');
    const page = {
      storage: createMemoryStore(),
      store: deviceInMemory(),
      clock,
      random: () => 0,
      relays: { pool },
      archives: {
        conversationsUnder: () => [],
        keysInUse: () => new Set<string>(),
        everythingOf: async () => [],
        of: () => NO_ARCHIVE,
        forgetRoom: async () => {},
        flushed: async () => true,
        pace: async () => {},
      },
      nodes: { open: () => null },
      keeperDesk: () => ONLY_DESK,
      lock: async <T>(_name: string, work: () => Promise<T>) => work(),
    };
    const account = createAccountContext(createAccountMemory(deviceInMemory(), createMemoryStore()));
    const person = { records: store, pubkey: null, account, name: () => null };
    return watchSavedRoom(room, person, page, {
      participant: () => '',
      changed() {},
      resaved,
      ended,
      knocked: () => () => {},
    });
  };
  const open = () => keepAdmission(store, invitation, { roomSecret: secret }, now);
  return { ...world, store, ann, ben, pool, resaved, ended, saved, remember, watch, open };
}

test('what a watch learns is there on the next visit, and senders hear that their messages arrived', async () => {
  const { clock, relay, store, ann, resaved, ended, saved, watch, open } = await setUp();
  open();
  const deviceRecord = store.get(`quendle.device.${roomId}`);
  await clock.pass(1000);
  const watched = watch();
  await ann.says('Hello');
  await watchRoomName(ann.here(), { clock, random: () => 0, onChange() {} }).rename('Choir');
  await ann.here().rekey({ scheduled: true });
  await ann.says('Under another key');
  await clock.pass(60_000);

  expect(watched?.watch.unread({ readAt: 0, readIds: [] })).toHaveLength(2);
  expect([saved()?.name, readRoomEpochRecord(store, roomId)?.epoch]).toEqual(['Choir', 1]);
  expect(readRoomPeople(store, roomId)?.people).toMatchObject([{ participant: ann.pubkey, name: 'Ann', hasKey: true }]);
  expect(relay.events.filter(({ kind }) => kind === ROOM_EVENT_KINDS.DELIVERY_RECEIPT)).not.toEqual([]);
  // only being in the room makes the device's key last longer
  expect(store.get(`quendle.device.${roomId}`)).toBe(deviceRecord);

  await ann.here().rekey({ closed: true });
  await clock.pass(1000);
  expect(resaved).toHaveBeenCalledOnce();
  expect(ended).toHaveBeenCalledExactlyOnceWith(expect.objectContaining({ roomId, how: 'byKeeper', destruct: false }));
  watched?.close();
});

test('the list follows a room whose members know this device only by the key of a guest who has signed in since', async () => {
  const { clock, store, ann, ben, watch, open } = await setUp();
  open();
  const account = 'c'.repeat(64);
  changeDeviceKey(store, roomId, { from: ben.pubkey, to: account });
  markRoomJoined(store, roomId, nowSeconds(clock), account);
  const watched = watch();
  await ann.here().rekey({ removed: ['d'.repeat(64)] });
  await ann.says('Under another key');
  await clock.pass(60_000);
  expect(watched?.watch.unread({ readAt: 0, readIds: [] })).toHaveLength(1);
  watched?.close();
});

test('the list hands on the key of a room that the person keeps', async () => {
  const { clock, relay, store, ann, ben, watch, open } = await setUp();
  open();
  const person = { identity: localIdentity(generateDeviceKeys().secretKey) };
  const ofCat = () => createPerson({ clock, relay }, 'Cat', { person });
  const [phone, laptop] = [ofCat(), ofCat()];
  await phone.comes();
  await ann.here().rekey({ removed: ['d'.repeat(64)] });
  for (const each of [phone, ann]) await each.goes();
  const owner = { key: toHex(authoritySk), members: [], removed: [] };
  saveRoomOwnerRecord(store, roomId, ben.pubkey, owner);

  const watched = watch();
  await laptop.comes();
  await clock.pass(10_000);
  expect(laptop.epoch).toBe(1);
  watched?.close();
});

test('a watch is over when another window has replaced the key by which it goes', async () => {
  const { store, watch, open } = await setUp();
  open();
  const watched = watch();
  expect(watched?.isReplaced()).toBe(false);
  store.set(`quendle.rotated-room.v1.${roomId}`, 'the owner');
  expect([watched?.isReplaced(), watch()]).toEqual([true, null]);
  watched?.close();
});

test('a room into which this device would have to be let is left alone', async () => {
  const { pool, watch } = await setUp();
  expect([watch(), pool.mock.calls]).toEqual([null, []]);
});

test('a private chat of two other people is not watched', async () => {
  const { ann, ben, remember, watch, open } = await setUp();
  open();
  remember({ tier: 'open', members: [ann.pubkey, 'c'.repeat(64)] });
  expect(watch()).toBeNull();
  remember({ tier: 'open', members: [ann.pubkey, ben.pubkey] });
  const watched = watch();
  expect(watched).not.toBeNull();
  watched?.close();
});

test('a device that cannot follow the room’s keys learns at its link that it has to delete the room', async () => {
  const { clock, relay, store, ended, watch, open } = await setUp();
  open();
  store.remove(`quendle.device.${roomId}`);
  const invitation = invitationOf(loadSavedRoom(store, roomId)?.link ?? '');
  if (!invitation) throw new Error('The link has no invitation');
  const watched = watch();
  await clock.pass(1000);
  expect(ended).not.toHaveBeenCalled();
  const terms = { now: nowSeconds(clock), ended: true, destruct: true };
  await relay.connect().publish(encodeInvitationRetirement({ invitation, inviterSk: authoritySk, ...terms }));
  await clock.pass(1000);
  expect(ended).toHaveBeenCalledWith(expect.objectContaining({ roomId, how: 'byKeeper', destruct: true }));
  watched?.close();
});
