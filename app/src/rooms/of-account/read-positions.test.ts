import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { type NostrEvent, tagValue } from '../../../../lib/nostr/event.ts';
import { deriveRoom } from '../../../../lib/room/room-keys.ts';
import { createLocalSignerFromNsec } from '../../../../obrin-login/src/local-signer.ts';
import { createFakeClock } from '../../../../testing/fake-clock.ts';
import { createMemoryRelay } from '../../../../testing/memory-relay.ts';
import { oldReadPositionId, type ReadPositions } from './read-position-record.ts';
import { createReadPositionSync, type ReadPositionNeeds } from './read-positions.ts';

const secret = (first: number) => Uint8Array.from({ length: 32 }, (_, index) => (first + index) % 256);
const room = deriveRoom(secret(0));
/** As an extension says it. */
const DENIED = 'User denied the request';
const read = (at: number, id?: string): ReadPositions => new Map([['', { at, id }]]);

const relay = createMemoryRelay();
const clock = createFakeClock();
beforeEach(relay.forget);

function device(
  transport: ReadPositionNeeds['transport'] = relay.connect(),
  sk = '3',
  change: { readonly forgotten?: readonly string[]; readonly fails?: () => string | null } = {},
) {
  const { nip44: own, ...signer } = createLocalSignerFromNsec(sk.padStart(64, '0'));
  if (!own) throw new Error('a local signer encrypts');
  const nip44: typeof own = {
    ...own,
    async decrypt(...sealed) {
      const problem = change.fails?.();
      if (problem) throw new Error(problem);
      return own.decrypt(...sealed);
    },
  };
  const onRemoteAhead = vi.fn();
  const sync = createReadPositionSync({
    signer: { ...signer, nip44 },
    transport,
    clock,
    isForgotten: (roomId) => change.forgotten?.includes(roomId) ?? false,
    onRemoteAhead,
  });
  onTestFinished(sync.close);
  return { ...sync, onRemoteAhead };
}

test('a member who was removed, and a relay that lists records, cannot tell who is in a room', async () => {
  const end = 1_800_000_000;
  // Ann and Ben share a room, and Cleo has another one
  const members = [
    { sk: '4', in: room, endsAt: end },
    { sk: '5', in: room, endsAt: end },
    { sk: '6', in: deriveRoom(secret(9)), endsAt: end - 86_400 },
  ];
  for (const { sk, in: keys, endsAt } of members) device(relay.connect(), sk).follow(keys, read(100), endsAt);
  await clock.pass(10_000);
  const without = ({ tags }: NostrEvent) => tags.filter(([name]) => name !== 'd');
  const [anns, ...others] = relay.events;
  expect(others.map(without)).toEqual(others.map(() => anns && without(anns)));
  const places = relay.events.map((event) => tagValue(event, 'd'));
  expect(new Set(places).size).toBe(3);
  // where older programs have it, and all who know the room's first key look
  const oldPlace = '8c83d798143382de4e56d6a57e4eb32d5a54cfd02bce931ee67abcdca4e8a26d';
  expect(oldReadPositionId(room.roomKey)).toBe(oldPlace);
  expect(places).not.toContain(oldPlace);
});

test('what was read on one device is read on the others, and the mark never goes back', async () => {
  const [phone, laptop] = [device(), device()];
  phone.follow(room, read(100));
  laptop.follow(room, read(150));
  phone.note(room.roomId, read(200, 'a'));
  await clock.pass(1000);
  phone.note(room.roomId, read(200, 'b'));
  await clock.pass(4000);
  expect(relay.events).toHaveLength(1);
  expect(laptop.onRemoteAhead).toHaveBeenLastCalledWith(room.roomId, read(200, 'b'));

  // a device that was away comes back with an older mark in its records, and one with a newer
  const tablet = device();
  tablet.follow(room, read(50));
  await clock.pass(10_000);
  expect(tablet.positions(room.roomId)).toEqual(read(200, 'b'));
  expect(relay.events).toHaveLength(1);
  const desk = device();
  desk.follow(room, read(300));
  await clock.pass(10_000);
  for (const each of [phone, laptop, tablet]) expect(each.positions(room.roomId)).toEqual(read(300));
  expect(relay.events).toHaveLength(2);

  phone.note(room.roomId, read(400));
  await phone.settle();
  expect(laptop.positions(room.roomId)).toEqual(read(400));
});

test('a mark that relays do not hold is sent, also when that fails at first', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  relay.refuse = () => ({ error: new Error('disk full') });
  const phone = device();
  phone.follow(room, read(500));
  phone.follow(deriveRoom(secret(9)), read(0));
  await clock.pass(10_000);
  expect(relay.events).toHaveLength(0);
  relay.refuse = () => null;
  await clock.pass(60_000);
  expect(relay.events).toHaveLength(1);
  phone.close();
  vi.restoreAllMocks();
});

test('of late messages, devices tell each other the newest of a month, in one event that relays take', async () => {
  const day = 86_400;
  const late = Array.from({ length: 400 }, (_, index) => [
    `late:${`${index}`.padStart(32, '0')}`,
    { at: 40 * day + index },
  ]);
  const [phone, laptop] = [device(), device()];
  laptop.follow(room, read(1));
  phone.follow(room, read(1));
  phone.note(room.roomId, new Map([...read(50 * day), ['late:old', { at: 19 * day }], ...(late as never[])]));
  await clock.pass(10_000);
  const heard = laptop.positions(room.roomId);
  expect([heard.size, heard.has('late:old'), heard.has(`late:${'399'.padStart(32, '0')}`)]).toEqual([301, false, true]);
});

test('a device finds the record of a room also among more than relays give at once', async () => {
  const phone = device();
  const rooms = Array.from({ length: 150 }, (_, index) => deriveRoom(secret(index + 1)));
  for (const [index, each] of rooms.entries()) {
    phone.follow(each, read(index + 1));
    if (index % 10 === 0) await clock.pass(10_000);
  }
  await clock.pass(10_000);
  const { subscribe, ...line } = relay.connect();
  const laptop = device({
    ...line,
    subscribe: (filters, ...more) =>
      subscribe(
        filters.map((filter) => ({ ...filter, limit: 100 })),
        ...more,
      ),
  });
  for (const each of rooms) laptop.follow(each, read(0));
  await clock.pass(60_000);
  expect(rooms.map(({ roomId }) => laptop.positions(roomId).get('')?.at)).toEqual(rooms.map((_, index) => index + 1));
  expect(relay.events).toHaveLength(150);
});

test('a quiet room leaves nothing on relays, also what an older program has written there', async () => {
  const laptop = device();
  laptop.follow(room, read(100));
  await clock.pass(10_000);
  const [written] = relay.events;
  const phone = device();
  phone.withdraw(room.roomId);
  phone.note(room.roomId, read(200));
  await clock.pass(100_000);
  expect(relay.events.slice(1).map(({ kind, tags }) => [kind, tags[0]])).toEqual([[5, ['e', written?.id]]]);
});

test('of a room that the account has forgotten nothing stays on relays', async () => {
  const [forgotten, kept] = [room, deriveRoom(secret(9))];
  const phone = device();
  for (const each of [forgotten, kept]) phone.follow(each, read(100));
  await clock.pass(10_000);
  phone.close();
  const laptop = device(relay.connect(), '3', { forgotten: [forgotten.roomId] });
  // the laptop has another room, and hears of all
  laptop.follow(deriveRoom(secret(20)), read(0));
  await clock.pass(100_000);
  const [first] = relay.events;
  expect(relay.events.slice(2).map(({ kind, tags }) => [kind, tags[0]])).toEqual([[5, ['e', first?.id]]]);
});

test('a signer that refuses to open records does not leave a new one of each room at each start', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const rooms = [1, 2, 3, 4].map((first) => deriveRoom(secret(first)));
  for (let start = 0; start < 4; start++) {
    const phone = device(relay.connect(), '3', { fails: () => DENIED });
    for (const each of rooms) phone.follow(each, read(100));
    await clock.pass(100_000);
    phone.close();
  }
  expect(relay.events).toHaveLength(rooms.length);
  vi.restoreAllMocks();
});

test.each([
  ['after a while', 3 * 60_000, 200, 10 * 60_000],
  ['soon after the person has read on', 3 * 3_600_000, 300, 70_000],
])('a signer that slept is asked again %s', async (_when, sleepMs, readsOn, waitMs) => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  let isAsleep = true;
  const [phone, laptop] = [
    device(),
    device(relay.connect(), '3', { fails: () => (isAsleep ? 'nip46-nip44_decrypt-timeout' : null) }),
  ];
  const rooms = [room, ...[1, 2, 3].map((first) => deriveRoom(secret(first)))];
  for (const each of rooms) phone.follow(each, read(100));
  await clock.pass(10_000);
  for (const each of rooms) laptop.follow(each, read(50));
  await clock.pass(10_000);
  laptop.note(room.roomId, read(200));
  await clock.pass(sleepMs);
  isAsleep = false;
  laptop.note(room.roomId, read(readsOn));
  await clock.pass(waitMs);
  expect(phone.positions(room.roomId)).toEqual(read(readsOn));
  // the others were read further on the phone
  expect(laptop.onRemoteAhead).toHaveBeenCalledTimes(rooms.length - 1);
  expect(new Set(relay.events.map((event) => tagValue(event, 'd'))).size).toBe(rooms.length);
  vi.restoreAllMocks();
});

test('a person who has said no in their signer is left alone for a day, also while they read on', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const fails = vi.fn<() => string | null>(() => DENIED);
  const [phone, laptop] = [device(), device(relay.connect(), '3', { fails })];
  const rooms = [room, ...[1, 2, 3].map((first) => deriveRoom(secret(first)))];
  for (const each of rooms) phone.follow(each, read(100));
  await clock.pass(10_000);
  for (const each of rooms) laptop.follow(each, read(50));
  await clock.pass(10_000);
  const asked = fails.mock.calls.length;
  for (let hour = 1; hour < 23; hour++) {
    laptop.note(room.roomId, read(200 + hour));
    laptop.follow(deriveRoom(secret(30 + hour)), read(50));
    await clock.pass(3_600_000);
  }
  expect(fails).toHaveBeenCalledTimes(asked);

  fails.mockReturnValue(null);
  await clock.pass(2 * 3_600_000);
  expect(phone.positions(room.roomId)).toEqual(read(222));
  vi.restoreAllMocks();
});

test('nothing goes out in the name of another account to which a person has switched their extension', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const [own, other] = ['4', '5'].map((sk) => createLocalSignerFromNsec(sk.padStart(64, '0')));
  if (!own || !other?.nip44) throw new Error('a local signer encrypts');
  const signEvent = vi.fn(other.signEvent);
  const signer = { ...other, nip44: other.nip44, pubkey: own.pubkey, signEvent };
  const needs = { transport: relay.connect(), clock, isForgotten: () => false, onRemoteAhead() {} };
  const sync = createReadPositionSync({ signer, ...needs });
  onTestFinished(sync.close);
  sync.follow(room, read(100));
  await clock.pass(10 * 60_000);
  expect(relay.events).toEqual([]);
  expect(signEvent).toHaveBeenCalledOnce();
});
