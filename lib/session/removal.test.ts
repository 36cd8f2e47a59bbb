import { beforeEach, expect, test, vi } from 'vitest';
import { createLateLine, type LateLine } from '../../testing/late-line.ts';
import { type Clock, nowSeconds } from '../flow/clock.ts';
import type { NostrEvent } from '../nostr/event.ts';
import { ROOM_EVENT_KINDS as KINDS } from '../room/kinds.ts';
import { createIntruder, firstKeys, type Intruder } from './intruder-fixture.ts';
import { createPerson, type Person } from './person-fixture.ts';
import { authoritySk, createWorld, type World } from './session-fixture.ts';
import type { SessionRoom } from './session-options.ts';

const mallory = 'bb'.repeat(32);
const isRekey = ({ kind }: NostrEvent) => kind === KINDS.ROOM_REKEY;

type Device = Person & { readonly line: LateLine };

/** The keeper's laptop and phone are in the room, and Bob. The phone's clock may be some seconds slow. */
async function createRoom(behind = 0) {
  const world = createWorld();
  const { clock } = world;
  const slowClock = { ...clock, nowMs: () => clock.nowMs() - behind * 1000 };
  function device(name: string, room: Partial<SessionRoom>, ownClock: Clock = clock): Device {
    const line = createLateLine(world.relay.connect());
    return Object.assign(createPerson(world, name, { room, device: { transport: line, clock: ownClock } }), { line });
  }
  const [laptop, phone] = [device('Laptop', { authoritySk }), device('Phone', { authoritySk }, slowClock)];
  const bob = device('Bob', {});
  for (const person of [laptop, phone, bob]) await person.comes();
  return { world, laptop, phone, bob };
}

async function getsKey({ clock }: World, intruder: Intruder): Promise<boolean> {
  const answer = intruder.asks();
  await clock.pass(30_000);
  return answer;
}

beforeEach(() => void vi.spyOn(console, 'warn').mockImplementation(() => {}));

test.each<[string, (intruder: Intruder, world: World) => Promise<void>]>([
  ['writes now', (intruder) => intruder.writes('Hello')],
  ['writes as if before the removal', (intruder, { clock }) => intruder.writes('Hello', nowSeconds(clock) - 600)],
  ['is there', (intruder) => intruder.appears()],
])('a removed member who %s under a key that the room has left gets no later one', async (_, speaks) => {
  const { world, laptop, phone } = await createRoom();
  await world.clock.pass(900_000);
  const intruder = await createIntruder(world);
  // the relay delivers the rekey to the phone late
  phone.line.keepBack(isRekey);
  await laptop.here().rekey({ removed: [mallory] });
  await speaks(intruder, world);
  await world.clock.pass(1000);
  phone.line.deliver();
  await world.clock.pass(1000);

  for (const keeper of [laptop, phone]) {
    expect(keeper.here().participants()).toHaveLength(3);
    await keeper.here().rekey({ scheduled: true });
    await world.clock.pass(1000);
    expect(await getsKey(world, intruder)).toBe(false);
  }
});

test('a rekey that a relay lost on its way is followed within two minutes', async () => {
  const { world, laptop, bob } = await createRoom();
  // until then he asks the members as well
  await world.clock.pass(20_000);
  bob.line.keepBack(isRekey);
  await laptop.here().rekey({ removed: [mallory] });
  await world.clock.pass(5000);
  bob.line.forget();
  await bob.says('I have heard of nothing');
  expect(bob.epoch).toBe(0);
  await world.clock.pass(110_000);
  expect(bob.epoch).toBe(1);
  await bob.says('The door code is 4711');
  expect(laptop.reads().at(-1)).toBe('Bob: The door code is 4711');

  // relays limit requests, and a rekey is a large answer
  const ask = vi.spyOn(bob.line, 'subscribe');
  await world.clock.pass(1_200_000);
  expect(ask).toHaveBeenCalledTimes(20);
  const [[filter] = []] = ask.mock.lastCall ?? [];
  expect(filter?.since).toBeGreaterThan(world.relay.events.find(isRekey)?.created_at ?? 0);
});

test('the keeper knows the members of a list that was too long to send, also on the next visit', async () => {
  const { world, laptop, phone, bob } = await createRoom();
  for (let index = 0; index < 800; index++) laptop.here().letIn(index.toString(16).padStart(64, '0'));
  await bob.goes();
  await phone.goes();
  await laptop.here().rekey({ removed: [mallory] });
  await laptop.goes();
  await laptop.comes();
  await bob.comes();
  await world.clock.pass(10_000);
  await bob.says('Nobody had to let me in');
  expect(laptop.reads()).toEqual(['Bob: Nobody had to let me in']);
});

/**
 * The laptop removes Mallory. The phone changes the key without knowing of that, while a new member is in the room. With
 * `phoneIsBehind` the phone's clock says that it was first, so its key counts.
 */
async function changeAtOnce(phoneIsBehind: boolean) {
  const room = await createRoom(phoneIsBehind ? 60 : 0);
  const { world, laptop, phone, bob } = room;
  const keys = firstKeys();
  const intruder = await createIntruder(world, keys);
  for (const { line } of [laptop, phone, bob]) line.keepBack(isRekey);
  await laptop.here().rekey({ removed: [mallory] });
  await intruder.appears();
  await world.clock.pass(1000);
  await phone.here().rekey({ scheduled: true });
  return { ...room, intruder, keys };
}

test.each([false, true])(
  'a rekey that did not know of a removal does not bring the removed member back (it counts: %s)',
  async (phoneIsBehind) => {
    const { world, laptop, phone, bob, intruder } = await changeAtOnce(phoneIsBehind);
    for (const { line } of [bob, phone, laptop]) line.deliver();
    await world.clock.pass(5000);
    const streams = [laptop, phone, bob].map((person) => person.here().chat.stream);
    expect(new Set(streams).size).toBe(1);
    expect(bob.epoch).toBe(phoneIsBehind ? 2 : 1);
    for (const person of [laptop, phone, bob]) expect(person.here().nextMembers()).not.toContain(intruder.pubkey);
    await phone.here().rekey({ scheduled: true });
    expect(await getsKey(world, intruder)).toBe(false);
  },
);

test.each(['stays', 'is opened again', 'has the room in its list'])(
  'a removal that lost to a rival is repeated by another device of the keeper, which %s',
  async (what) => {
    const { world, laptop, phone, bob, intruder, keys } = await changeAtOnce(true);
    // with the phone's key she can take any name, until the removal is repeated
    intruder.follows();
    const nextName = await createIntruder(world, keys);
    await nextName.appears();
    await laptop.goes();
    if (what !== 'stays') await phone.goes();
    for (const { line } of [phone, bob]) line.deliver();
    if (what === 'has the room in its list') phone.watches();
    else await phone.comes();
    await world.clock.pass(5000);
    expect([phone.epoch, bob.epoch]).toEqual([2, 2]);
    for (const name of [intruder, nextName]) expect(await getsKey(world, name)).toBe(false);
    expect(keys.map(({ epoch }) => epoch)).toEqual([0, 1]);
  },
);

test('a grant from a keeper that does not know the newest rekey is ignored', async () => {
  const { world, laptop, phone, bob } = await createRoom();
  const intruder = await createIntruder(world);
  await bob.goes();
  laptop.line.keepBack(isRekey);
  await phone.here().rekey({ removed: [mallory] });
  await phone.goes();
  laptop.here().letIn(intruder.pubkey);
  await bob.comes();
  await world.clock.pass(10_000);
  await laptop.goes();
  await phone.comes();
  await world.clock.pass(10_000);
  await phone.goes();
  expect(bob.epoch).toBe(1);
  expect(await getsKey(world, intruder)).toBe(false);
});

test('a device that had to ask for the key, and never saw whom it removed, hands it to none of them', async () => {
  const { world, laptop, phone, bob } = await createRoom();
  const intruder = await createIntruder(world);
  phone.line.keepBack(isRekey);
  await laptop.here().rekey({ removed: [mallory] });
  await bob.goes();
  await intruder.appears();
  await world.clock.pass(1000);
  // she is on the list of this rekey, which comes too late to count
  await phone.here().rekey({ removed: ['cc'.repeat(32)] });
  phone.line.forget();
  await laptop.here().rekey({ scheduled: true });
  await world.clock.pass(30_000);
  expect(phone.here().chat.stream).toBe(laptop.here().chat.stream);
  await laptop.goes();
  expect(phone.here().nextMembers()).not.toContain(intruder.pubkey);
  expect(await getsKey(world, intruder)).toBe(false);
});

/** The laptop changes the key twice, and then the phone, which has heard of neither. Relays have lost the laptop's first rekey. */
async function partPhone(...misled: readonly ('phone' | 'bob')[]) {
  const room = await createRoom();
  const { world, laptop, phone } = room;
  for (const name of misled) room[name].line.keepBack(isRekey);
  const rekeyTwice = async (keeper: Device) => {
    for (const _ of [1, 2]) await keeper.here().rekey({ scheduled: true });
    await world.clock.pass(5000);
  };
  await rekeyTwice(laptop);
  for (const name of misled) room[name].line.forget();
  world.relay.lose(world.relay.events.find(isRekey)?.id ?? '');
  await rekeyTwice(phone);
  return room;
}

test('devices that follow a losing rekey find the others, and do not keep each other from it', async () => {
  const { world, laptop, phone, bob } = await partPhone('phone', 'bob');
  // members who were there before answer first, also the phone itself
  await laptop.goes();
  await laptop.comes();
  await world.clock.pass(180_000);
  for (const person of [phone, bob]) expect(person.here().chat.stream).toBe(laptop.here().chat.stream);
});

test('any member can bring back a device that followed a losing rekey several keys ago', async () => {
  const { world, laptop, phone, bob } = await partPhone('phone');
  await laptop.goes();
  await world.clock.pass(180_000);
  expect(phone.here().chat.stream).toBe(bob.here().chat.stream);
});

test('while removed people still have the room’s key, members send nothing under it', async () => {
  const { world, laptop, phone, bob, intruder } = await changeAtOnce(true);
  await laptop.goes();
  await phone.goes();
  bob.line.deliver();
  await world.clock.pass(1000);
  const said = world.relay.events.length;
  const message = bob.here().chat.send('The door code is 4711');
  const outcome = expect(message).rejects.toThrow('changed its key');
  expect(await getsKey(world, intruder)).toBe(false);
  const isSpoken = ({ kind }: NostrEvent) => kind === KINDS.CHAT || kind === KINDS.ROSTER;
  expect(world.relay.events.slice(said).filter(isSpoken)).toEqual([]);
  await world.clock.pass(20_000);
  expect(bob.told.waiting.mock.calls).toEqual([[true, 'exposed']]);
  phone.line.forget();
  await phone.comes();
  await world.clock.pass(10_000);
  await outcome;
  expect(bob.told.waiting.mock.lastCall?.[0]).toBe(false);
  await bob.says('The door code is 4711');
  expect(phone.reads()).toEqual(['Bob: The door code is 4711']);
});

test('a keeper can remove a member right after opening the room', async () => {
  const { world, laptop, phone, bob } = await createRoom();
  await phone.here().rekey({ scheduled: true });
  await laptop.goes();
  const opening = laptop.comes();
  await expect.poll(() => laptop.isHere).toBe(true);
  const removal = laptop.here().rekey({ removed: [bob.pubkey] });
  await opening;
  await world.clock.pass(5000);
  await removal;
  expect(bob.told.removed).toHaveBeenCalledOnce();
});
