/*
 * Tests the choice of drop keys and the timing of messages without a relay. Randomness is fixed
 * and time comes from a fake clock, so slots, counters and waiting times can be worked out by
 * hand. The posting test runs the queue together with real own keys, and the others look at one
 * rule each: old events, the order of derivation, and counters reserved by leases.
 */
import { expect, test } from 'vitest';
import { createFakeClock, settleQuickly } from '../../testing/fake-clock.ts';
import { signEvent } from '../nostr/event.ts';
import { createMemoryStore } from '../storage/memory-store.ts';
import { reservedCadenceCounters } from './cadence-leases.ts';
import { createDropKeyTable } from './drop-key-table.ts';
import { deadDropKey } from './drop-keys.ts';
import { createOwnDropKeys } from './own-drop-keys.ts';
import { createPosting } from './posting.ts';

const ANN = 'a'.repeat(64);
const [ROOM, DEVICE] = ['1'.repeat(64), '2'.repeat(64)] as const;
const material = deadDropKey(new Uint8Array(32).fill(1));
const MINUTE_MS = 60_000;

const say = (content: string) =>
  signEvent({ kind: 1460, created_at: 1, tags: [], content }, new Uint8Array(32).fill(2));

/** The keys to which Ann sends from her first device, always the next one. */
function ownKeys() {
  const keys = createOwnDropKeys({
    participant: ANN,
    isPaired: false,
    used: undefined,
    // With 0, a draw takes the lowest free counter: 0, 1 and so on up to 7 within one hour, then
    // null.
    random: () => 0,
    reserved: () => [],
    isOwnDevice: () => true,
    hoursBack: 48,
  });
  keys.rekey(material);
  return keys;
}

test('a sender is told how long a message waits, messages of programs wait for those of people, and an hour has eight places', async () => {
  const clock = createFakeClock(undefined, settleQuickly);
  const posting = createPosting({
    clock,
    // Each wrap leaves in the middle of its slot, 150 seconds after it begins.
    random: () => 0.5,
    keys: ownKeys(),
    kept: null,
    keep() {},
    send: async () => {},
    isReady: () => true,
    canWait: ({ content }) => content === 'list',
  });
  // Posting starts out held, and would send only decoys without this call.
  posting.hold(false);
  const sent: string[] = [];
  const events = ['list', ...Array.from({ length: 8 }, (_, index) => `word ${index}`)].map(say);
  // Not awaited, because a promise resolves only after its wrap has left, and the clock stands
  // still here.
  for (const event of events) void posting.publish(event).then(() => sent.push(event.content));
  await clock.pass(0);
  const minutes = events.map(({ id }) => (posting.secondsUntil(id) ?? 0) / 60);
  // The times run to the end of a slot. The words take the first eight slots, 5 to 40 minutes, and
  // with them all eight keys of the hour. "list" came first but sorts last, so it needs the first
  // slot of the next hour: (12 + 1) * 5 = 65.
  expect(minutes).toEqual([65, 5, 10, 15, 20, 25, 30, 35, 40]);
  await clock.pass(60 * MINUTE_MS);
  expect(sent).toEqual(events.slice(1).map(({ content }) => content));
  await clock.pass(5 * MINUTE_MS);
  expect(sent.at(-1)).toBe('list');
  posting.close();
});

test('an old message uses up no key, whoever sends it again', () => {
  const keys = ownKeys();
  const repeat = (hoursAgo: number) => {
    for (let counter = 0; counter < 8; counter++) {
      // Ids differ for each place, since a known id is not counted again at another place of the
      // same hour.
      const event = { id: `${hoursAgo} ${counter}`, pubkey: DEVICE, created_at: (100 - hoursAgo) * 3600 };
      keys.saw({ hour: 100, sender: ANN, counter }, event);
    }
    return keys.left(100);
  };
  // From 49 hours ago, the event's hour is 51, which is below 100 - 48 = 52, so it is ignored.
  // From 1 hour ago it is 99, and all eight counters are taken.
  expect([repeat(49), repeat(1)]).toEqual([8, 0]);
});

test('keys are derived in small steps, those of the present hour first', async () => {
  const steps: (() => void)[] = [];
  const members = [ANN, 'b'.repeat(64)];
  // Steps are only collected here, and the test decides when they run.
  const table = createDropKeyTable({ members, counters: 2, hoursBack: 3, inSlices: (work) => void steps.push(work) });
  table.rekey(material.slice(), [], 100);
  const known = () => [97, 98, 99, 100, 101].filter((hour) => table.has(ownKeys().draw(hour) ?? ''));
  // Runs one step for each member, which is enough for the present hour.
  for (const step of steps.splice(0, members.length)) step();
  expect(known()).toEqual([100]);
  for (const step of steps.splice(0)) step();
  expect(known()).toEqual([97, 98, 99, 100, 101]);
  // Hour 97 is now more than three hours back and is dropped at once. Hour 101 was already derived
  // as the next hour.
  table.refresh(101);
  expect(known()).toEqual([98, 99, 100, 101]);
});

test('this device does not use the keys that are reserved for a home node', () => {
  const store = createMemoryStore();
  const lease = {
    v: 1,
    nodeId: 'a'.repeat(52),
    room: ROOM,
    device: DEVICE,
    leaseId: '3'.repeat(32),
    requestId: '4'.repeat(32),
    generation: 1,
    startEpoch: 3,
    endEpoch: 5,
    counterLo: 8,
    counterHi: 12,
    requestBody: '',
    updatedAt: 1,
    ownership: 'box-owned',
  };
  const keep = (name: string, change: object) =>
    store.set(`quendle.cadence-lease.v1.${ROOM}.${DEVICE}.${name}`, JSON.stringify({ ...lease, ...change }));
  const reserved = () => [2, 3, 4, 5].map((hour) => reservedCadenceCounters(store, ROOM, DEVICE, hour));
  expect(reserved()).toEqual([[], [], [], []]);
  keep('1', {});
  keep('2', { counterLo: 11, counterHi: 14, ownership: 'client-excluded', startEpoch: 4 });
  keep('3', { counterLo: 0, ownership: 'ended' });
  // Both ends are exclusive: 3 to 5 covers hours 3 and 4, and 8 to 12 covers counters 8 to 11. In
  // hour 4 the leases overlap at 11, which is listed once. The ended lease reserves nothing.
  expect(reserved()).toEqual([[], [8, 9, 10, 11], [8, 9, 10, 11, 12, 13], []]);
  // One damaged lease makes the whole read throw, instead of being left out of the reserved
  // counters.
  keep('4', { nodeId: 'a'.repeat(51) });
  expect(reserved).toThrow('cadence lease state is damaged');
});
