/*
 * Runs several devices of one account against one relay in memory and checks what passes between
 * them: removals, read marks and room names. Each device has its own storage and follows the
 * account through `followAccount`; `open` takes it into the room, and letting the shared clock
 * pass gives changes time to travel. Apart from clock and signer, the relay is what links the
 * devices, so what one shows of another's doings came through it.
 */
import { expect, test, vi } from 'vitest';
import { toHex } from '../../../../lib/crypto/bytes.ts';
import { createLife } from '../../../../lib/flow/life.ts';
import type { RoomPolicy } from '../../../../lib/room/access/room-policy.ts';
import { createRoomInvitation } from '../../../../lib/room/invitations/invitation.ts';
import { encodeRoomLink } from '../../../../lib/room/links/room-link.ts';
import { deriveRoom } from '../../../../lib/room/room-keys.ts';
import { createMemoryStore } from '../../../../lib/storage/memory-store.ts';
import { createLocalSignerFromNsec } from '../../../../obrin-login/src/local-signer.ts';
import { createFakeClock } from '../../../../testing/fake-clock.ts';
import { createMemoryRelay } from '../../../../testing/memory-relay.ts';
import { type Account, createAccountContext } from '../../account/account-context.ts';
import { createAccountNetwork } from '../../account/network/account-network.ts';
import type { Person } from '../../account/person.ts';
import type { RoomArchives } from '../../archive/archive-streams.ts';
import { createRoomContext, type JoinedRoom, type RoomAccess, type RoomContext } from '../../open/room-context.ts';
import { keepRoomName } from '../../records/kept-appearance.ts';
import { readRoomOwnerRecord, saveRoomOwnerRecord } from '../../records/room-owner.ts';
import { loadSavedRoom } from '../../records/saved-room.ts';
import { markRoomJoined, rememberRoom } from '../../records/saved-rooms.ts';
import { createDeviceStore, createSharedStore } from '../../records/stores.ts';
import { followAccount } from './follow-account.ts';

const signer = createLocalSignerFromNsec('3'.padStart(64, '0'));
const secret = new Uint8Array(32).fill(7);
const { roomId } = deriveRoom(secret);
const link = encodeRoomLink('https://example.org/j/', { relays: [], iceUrls: [], secret, name: 'Choir' });
const clock = createFakeClock();
/**
 * Serves all tests of the file, as the clock does, so a count of events only means something
 * against one taken earlier in the same test.
 */
const relay = createMemoryRelay();
const chat = { messages: () => [], onChange: () => () => {}, onArrival: () => () => {} };

/** A device on which the person has joined the room, or has never been there. */
async function device(hasJoined = true, by = link) {
  const storage = createMemoryStore();
  const store = createSharedStore(storage);
  const enter = (openedAt: number) => {
    rememberRoom(store, { roomId, link: by, openedAt });
    markRoomJoined(store, roomId, openedAt, signer.pubkey);
  };
  if (hasJoined) enter(1);
  // Nothing is stored, so the person starts without an account, and `replace` below brings it once
  // `followAccount` has been set up.
  const account = createAccountContext({ read: () => null, write() {}, forget() {} });
  const changed = vi.fn();
  const transport = relay.connect();
  const person = { ...createLife(), account, records: store } as unknown as Person;
  const rooms = followAccount(person, {
    storage,
    clock,
    changed,
    network: createAccountNetwork({ store: createDeviceStore(storage), load: fetch }),
    forgetRoomData: async () => {},
    archives: { flushed: async () => true } as RoomArchives,
    // The same object that the test gets, so that a test can replace `publish` on it and hold back
    // what this device sends.
    openPool: () => transport,
  });
  await account.replace({ pubkey: signer.pubkey, method: 'nsec', signer } as Account);
  return {
    store,
    rooms,
    changed,
    transport,
    readAt: () => loadSavedRoom(store, roomId)?.readAt,
    name: () => rooms.list()[0]?.name,
    // The record comes first, so that whoever reacts to the new title already finds the name
    // there.
    hearsName(room: RoomContext, name: string) {
      keepRoomName(store, roomId, { id: 'name', at: 1, sentAt: 1, name });
      room.rename(name);
    },
    open(policy: Partial<RoomPolicy> = {}) {
      enter(2);
      const room = createRoomContext(link, 'Choir');
      // A copy, so that whatever the room does to its key leaves the `secret` of the other devices
      // alone.
      room.load({ roomId, secret: secret.slice(), endsAt: null, policy } as RoomAccess);
      room.enter({ session: { participant: signer.pubkey, chat } } as unknown as JoinedRoom);
      rooms.entered(room);
      return room;
    },
  };
}

test('the account’s other devices hear at once whom the keeper of a room has removed', async () => {
  const { invitation, inviterSk } = createRoomInvitation(true);
  const own = encodeRoomLink('https://example.org/j/', { relays: [], iceUrls: [], invitation, name: 'Choir' });
  const [desktop, laptop] = [await device(true, own), await device(true, own)];
  const owner = { key: toHex(inviterSk), members: [], removed: [] };
  // Only the desktop gets the owner's record by hand. The laptop has just the link, so its record
  // further down was made from what the desktop sent.
  saveRoomOwnerRecord(desktop.store, roomId, signer.pubkey, owner);
  const room = desktop.open();
  await clock.pass(10_000);
  saveRoomOwnerRecord(desktop.store, roomId, signer.pubkey, { ...owner, removed: ['ab'.repeat(32)] });
  room.ownerChanged();
  await clock.pass(10_000);
  expect(readRoomOwnerRecord(laptop.store, roomId, signer.pubkey)?.removed).toEqual(['ab'.repeat(32)]);
});

test('what was read on another device is read here, and the list of rooms hears of it', async () => {
  const [phone, laptop] = [await device(), await device()];
  phone.open();
  laptop.open();
  await clock.pass(10_000);
  // Forgets the calls from opening and catching up, so that the last check counts only those after
  // this point.
  laptop.changed.mockClear();
  phone.rooms.reading.read(roomId, 100, ['a']);
  await clock.pass(4000);
  expect(laptop.readAt()).toBe(100);
  expect(laptop.changed).toHaveBeenCalled();
});

test('a person who comes back to a room while its last mark is still on its way goes on with the next', async () => {
  const [phone, laptop] = [await device(), await device()];
  const room = phone.open();
  laptop.open();
  await clock.pass(10_000);
  const { publish } = phone.transport;
  let goOn = () => {};
  const isHeld = new Promise<void>((resolve) => {
    goOn = resolve;
  });
  // Every event of the phone waits here until `goOn` is called, and passes straight through
  // afterwards.
  phone.transport.publish = (event) => isHeld.then(() => publish(event));
  phone.rooms.reading.read(roomId, 200, ['b']);
  // The mark is still held back, so closing must not wait for it, or the test would hang here.
  await room.close();
  phone.open();
  goOn();
  await clock.pass(4000);
  expect(laptop.readAt()).toBe(200);
  phone.rooms.reading.read(roomId, 300, ['c']);
  await clock.pass(4000);
  expect(laptop.readAt()).toBe(300);
});

test('the name that its members give a room counts on all devices, also where its link tells an older name', async () => {
  const phone = await device();
  phone.hearsName(phone.open(), 'Big choir');
  await clock.pass(10_000);
  // Starts after the name was sent, with a link that says Choir, so it can only know the new name
  // from the relay.
  const laptop = await device();
  await clock.pass(10_000);
  expect(laptop.name()).toBe('Big choir');
  expect(laptop.open().title).toBe('Big choir');
  await clock.pass(10_000);
  // The laptop has entered by the older link meanwhile, which must not bring the old name back to
  // the phone.
  expect([phone.name(), laptop.name()]).toEqual(['Big choir', 'Big choir']);
});

test('a room that was never opened here is read here, too, and goes on from there when it is opened', async () => {
  const [phone, laptop] = [await device(), await device(false)];
  phone.open();
  await clock.pass(10_000);
  const listed = () => laptop.rooms.list()[0]?.readAt;
  expect(listed()).toBe(0);
  const stop = laptop.rooms.reading.follow({ keys: deriveRoom(secret), participant: signer.pubkey, chat });
  const at = 1000;
  phone.rooms.reading.read(roomId, at, ['a']);
  await clock.pass(4000);
  // The mark is in the account's list, but there is no saved room on the laptop yet, hence
  // undefined; opening makes one that takes over the 1000.
  expect([listed(), laptop.readAt()]).toEqual([at, undefined]);
  stop();
  laptop.open();
  expect(laptop.readAt()).toBe(at);
});

test('a quiet room does not tell its relays when a member has read something there, as others do', async () => {
  // The room without the rule is the control: it must add events under the same reading, or
  // silence in the quiet one would prove nothing.
  for (const policy of [{ quiet: true } as const, {}]) {
    const [phone, laptop] = [await device(), await device()];
    const rooms = [phone.open(policy), laptop.open(policy)];
    await clock.pass(100_000);
    const before = relay.events.length;
    for (let at = 5000; at < 5005; at++) {
      phone.rooms.reading.read(roomId, at, ['a']);
      laptop.rooms.reading.read(roomId, at, ['a']);
      await clock.pass(60_000);
    }
    expect(relay.events.length > before).toBe(!('quiet' in policy));
    for (const room of rooms) await room.close();
    // Lets what closing sends arrive before the next round takes its count.
    await clock.pass(100_000);
  }
});
