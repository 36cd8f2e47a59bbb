import { beforeEach, expect, test, vi } from 'vitest';
import { createMemoryArchive } from '../../testing/memory-archive.ts';
import { nowSeconds } from '../flow/clock.ts';
import { generateDeviceKeys, localIdentity } from '../room/credentials/local-identity.ts';
import { hostMemberEpochs } from '../room/epochs/member-epoch-host.ts';
import { encodeRekeyEvent } from '../room/epochs/rekey-writer.ts';
import { KINDS } from '../room/kinds.ts';
import { deriveEpoch, deriveRoom } from '../room/room-keys.ts';
import { createIntruder } from './intruder-fixture.ts';
import { createPerson, type Person } from './person-fixture.ts';
import { authority, authoritySk, createWorld, roomId, secret, type World } from './session-fixture.ts';

vi.mock('../crypto/nostr-keys.ts', () => import('../../testing/quick-crypto.ts'));
vi.mock('../crypto/nip44.ts', () => import('../../testing/quick-crypto.ts'));
const keeper = vi.hoisted(() => ({ hasEarlierVersion: false }));
vi.mock('../room/epochs/rekey-writer.ts', async (load) => {
  const writer = await load<typeof import('../room/epochs/rekey-writer.ts')>();
  const encodeRekeyEvent: typeof writer.encodeRekeyEvent = ({ removedBefore, ...rekey }) =>
    writer.encodeRekeyEvent(keeper.hasEarlierVersion ? rekey : { ...rekey, removedBefore });
  return { ...writer, encodeRekeyEvent };
});

const DAY_MS = 86_400_000;

beforeEach(() => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  keeper.hasEarlierVersion = false;
});

/** Ann keeps the room, and Ben is in it. Now and then she removes a person, and Mallory first. Both close the program in between. */
async function createRoom(removals: number, { daysApart = 60, others = 0 } = {}) {
  const world = createWorld();
  const { clock } = world;
  const person = (name: string, room = {}) =>
    createPerson(world, name, { room, device: { archive: createMemoryArchive() } });
  const [ann, ben] = [person('Ann', { authoritySk }), person('Ben')];
  const mallory = await createIntruder(world);
  for (let removal = 0; removal < removals; removal++) {
    for (const each of [ann, ben]) await each.comes();
    for (let other = 0; other < others; other++) ann.here().letIn(`a${other.toString(16)}`.padStart(64, '0'));
    await ann.here().rekey({ removed: [removal === 0 ? mallory.pubkey : `${removal}`.padStart(64, '0')] });
    await clock.pass(1000);
    for (const each of [ann, ben]) await each.goes();
    await clock.sleep(daysApart * DAY_MS);
  }
  return { world, person, ben, mallory };
}

async function letIn({ clock }: World, guest: Person, by: Person): Promise<void> {
  for (const each of [by, guest]) await each.comes();
  await clock.pass(5000);
  by.here().letIn(guest.pubkey);
  await clock.pass(30_000);
}

test.each([
  [1, {}, false],
  [2, {}, false],
  [3, {}, false],
  [3, { others: 500 }, false],
  [2, {}, true],
  // more than a member has keys for
  [20, { daysApart: 1 }, false],
])(
  'after %i removals in a room (%o), a member lets in a newcomer, who later lets in the next (an earlier version removed them: %s)',
  async (removals, room, hasEarlierVersion) => {
    keeper.hasEarlierVersion = hasEarlierVersion;
    const { world, person, ben, mallory } = await createRoom(removals, room);
    const [dot, eve] = [person('Dot'), person('Eve')];
    await letIn(world, dot, ben);
    await dot.says('Hello');
    expect(ben.reads()).toEqual(['Dot: Hello']);

    for (const each of [ben, dot]) await each.goes();
    await world.clock.sleep(60 * DAY_MS);
    await letIn(world, eve, dot);
    await eve.says('Hello, too');
    expect(dot.reads()).toEqual(['Eve: Hello, too']);
    expect(eve.here().isRemoved(mallory.pubkey)).toBe(true);
  },
);

test.each([0, 8])(
  'a newcomer to a large room gets the key in parts within seconds when relays have lost its changes (and expects number %i)',
  async (expectedEpoch) => {
    const { world, person, ben } = await createRoom(8, { daysApart: 1, others: 450 });
    world.relay.forget();
    await ben.comes();
    const dot = person('Dot', { expectedEpoch });
    ben.here().letIn(dot.pubkey);
    await dot.comes();
    await world.clock.pass(3000);
    expect(dot.epoch).toBe(8);
  },
);

test('a newcomer writes nothing under an old key while a member decides about them, though relays have lost all changes', async () => {
  const { world, person, ben } = await createRoom(2);
  world.relay.forget();
  const dot = person('Dot');
  for (const each of [ben, dot]) await each.comes();
  await expect(dot.says('Only for members')).rejects.toThrow();
  await world.clock.pass(60_000);
  ben.here().letIn(dot.pubkey);
  await world.clock.pass(10_000);
  await dot.says('Thank you');
  expect(ben.reads()).toEqual(['Dot: Thank you']);
});

test('a member who comes back to a large room after many removals gives the key to none of the removed', async () => {
  const world = createWorld();
  const { clock, relay } = world;
  const person = (name: string, room = {}) =>
    createPerson(world, name, { room, device: { archive: createMemoryArchive() } });
  const [ann, cem, dan] = [person('Ann', { authoritySk }), person('Cem'), person('Dan')];
  const ben = createPerson(world, 'Ben');
  for (const each of [ann, ben, cem, dan]) await each.comes();
  for (let other = 0; other < 560; other++) ann.here().letIn(`a${other.toString(16)}`.padStart(64, '0'));
  const strangers = Array.from({ length: 18 }, (_, index) => `${index}`.padStart(64, '0'));
  for (const gone of ['ee'.repeat(32), dan.pubkey, ...strangers]) {
    await ann.here().rekey({ removed: [gone] });
    await clock.pass(1000);
    for (const each of [ben, dan]) await each.goes();
  }
  for (const each of [ann, cem]) await each.goes();
  await clock.sleep(60 * DAY_MS);
  relay.forget();

  for (const each of [cem, ben]) await each.comes();
  await clock.pass(10_000);
  await cem.goes();
  await dan.comes();
  await clock.pass(30_000);
  expect([ben.epoch, dan.epoch]).toEqual([20, 1]);
});

test('a keeper who removed a person while relays showed no newer key does so again, though they have lost all changes', async () => {
  const world = createWorld();
  const { clock, relay } = world;
  const identity = localIdentity(generateDeviceKeys().secretKey);
  const line = relay.connect();
  let hidesChanges = false;
  const subscribe: typeof line.subscribe = (filters, onEvent, ...rest) => {
    const hear: typeof onEvent = (...heard) => {
      if (!hidesChanges || heard[0].kind !== KINDS.ROOM_REKEY) onEvent(...heard);
    };
    return line.subscribe(filters, hear, ...rest);
  };
  const person = (name: string, changes = {}, transport = relay.connect()) =>
    createPerson(world, name, { device: { archive: createMemoryArchive(), transport }, ...changes });
  const keeper = { room: { authoritySk }, person: { identity } };
  const [laptop, phone] = [person('Ann', keeper), person('Ann', keeper, { ...line, subscribe })];
  const [ben, cem] = [person('Ben'), person('Cem')];
  const [dot, eve, fay] = ['d', 'e', 'f'].map((name) => name.repeat(64)) as [string, string, string];
  for (const each of [laptop, phone, ben, cem]) await each.comes();
  await phone.goes();
  for (const gone of [dot, eve, fay]) await laptop.here().rekey({ removed: [gone] });
  await clock.pass(1000);
  for (const each of [laptop, ben, cem]) await each.goes();
  hidesChanges = true;
  await phone.comes();
  // the others know only of the second one
  for (const gone of [cem.pubkey, dot]) await phone.here().rekey({ removed: [gone] });
  await phone.goes();
  hidesChanges = false;
  await clock.sleep(40 * DAY_MS);
  relay.forget();

  for (const each of [ben, phone, cem]) await each.comes();
  await clock.pass(30_000);
  await ben.says('Without Cem');
  expect([phone, cem].map((each) => each.reads().includes('Ben: Without Cem'))).toEqual([true, false]);
});

test('a removed member cannot make a newcomer write under a key that her removal had replaced', async () => {
  const { clock, relay } = createWorld();
  const transport = relay.connect();
  const now = nowSeconds(clock);
  const [first, second, lost] = [1, 2, 3].map((byte) => new Uint8Array(32).fill(byte)) as [
    Uint8Array,
    Uint8Array,
    Uint8Array,
  ];
  const change = (epoch: number, before: Uint8Array, next: Uint8Array, removed: readonly string[], after: number) =>
    encodeRekeyEvent({
      roomId,
      authoritySk,
      current: deriveEpoch({ epoch: epoch - 1, secret: before }),
      next: { epoch, secret: next },
      recipients: [],
      removed,
      removedBefore: [],
      commit: true,
      now: now + after,
    });
  // two computers of the keeper changed the key at once, and one of them had not heard of the removal
  const lostChange = change(2, first, lost, [], 2);
  await transport.publish(change(1, secret, first, [], 0));
  await transport.publish(change(2, first, second, ['ee'.repeat(32)], 1));
  await transport.publish(lostChange);
  await clock.sleep(40 * DAY_MS);
  const mallory = hostMemberEpochs({
    transport,
    clock,
    random: () => 0,
    roomId,
    roomKey: deriveRoom(secret).roomKey,
    authority,
    deviceSk: generateDeviceKeys().secretKey,
    current: () => ({ epoch: 2, secret: lost }),
    secretAt: () => null,
    rekeyAt: () => lostChange,
    closed: () => false,
    removed: () => new Set(),
    known: () => true,
    credentialFor: () => null,
  });
  const eve = createPerson({ clock, relay }, 'Eve');
  await eve.comes();
  await clock.pass(10_000);
  expect([eve.epoch, eve.here().isBehind]).toEqual([2, true]);
  mallory.close();
});
