import { expect, test, vi } from 'vitest';
import type { Filter } from '../../../../lib/nostr/event.ts';
import { deriveRoom } from '../../../../lib/room/room-keys.ts';
import { createLocalSignerFromNsec } from '../../../../obrin-login/src/local-signer.ts';
import { createFakeClock } from '../../../../testing/fake-clock.ts';
import { createMemoryRelay } from '../../../../testing/memory-relay.ts';
import { type ReadPositions, readPositionId } from './read-position-record.ts';
import { createReadPositionSync, type ReadPositionNeeds } from './read-positions.ts';

const secret = (first: number) => Uint8Array.from({ length: 32 }, (_, index) => (first + index) % 256);
const room = deriveRoom(secret(0));
const read = (at: number, id?: string): ReadPositions => new Map([['', { at, id }]]);

const relay = createMemoryRelay();
const clock = createFakeClock();
function device(transport: ReadPositionNeeds['transport'] = relay.connect()) {
  const { nip44, ...signer } = createLocalSignerFromNsec('3'.padStart(64, '0'));
  if (!nip44) throw new Error('a local signer encrypts');
  const onRemoteAhead = vi.fn();
  return {
    ...createReadPositionSync({ signer: { ...signer, nip44 }, transport, clock, onRemoteAhead }),
    onRemoteAhead,
  };
}

test('a room has one name for its read position, which other programs of the person find, too', () => {
  expect(readPositionId(room.roomKey)).toBe('8c83d798143382de4e56d6a57e4eb32d5a54cfd02bce931ee67abcdca4e8a26d');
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
  relay.forget();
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
  relay.forget();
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

test('many rooms are asked for in several filters', async () => {
  const asked: Filter[][] = [];
  const sync = device({
    publish: async () => {},
    subscribe: (filters) => {
      asked.push([...filters]);
      return () => {};
    },
  });
  for (let number = 1; number <= 101; number++) sync.follow(deriveRoom(secret(number)), read(1));
  await clock.pass(1000);
  expect(asked.map((filters) => filters.map((filter) => filter['#d']?.length))).toEqual([[100, 1]]);
});
