import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { signEvent } from '../../../../lib/nostr/event.ts';
import { deriveRoom } from '../../../../lib/room/room-keys.ts';
import { leaveSavedRoom } from '../../records/saved-rooms.ts';
import { recentSelfDestructs } from '../../tidy-up/recent-self-destructs.ts';
import { tidyUpSummary } from '../../tidy-up/tidy-up-texts.ts';
import { oldReadPositionId, READ_POSITION_LABEL } from '../of-account/read-position-record.ts';
import { createDevice, createWorld, makeRoom, RELAYS, type World } from './destruct-fixture.ts';

vi.mock('../../../../lib/crypto/nostr-keys.ts', () => import('../../../../testing/quick-crypto.ts'));

const [ANN, BEN, CLEO] = [1, 2, 3].map((digit) => new Uint8Array(32).fill(digit)) as [
  Uint8Array,
  Uint8Array,
  Uint8Array,
];
const [MINUTE, HOUR, DAY] = [60_000, 3_600_000, 86_400_000];

beforeEach(() => {
  vi.spyOn(console, 'warn').mockReturnValue();
  showDestructEffect.mockClear();
});
afterEach(() => void vi.restoreAllMocks());

vi.mock('../../room/endings/destruct-effect.tsx', () => ({ showDestructEffect }));
const { showDestructEffect } = vi.hoisted(() => ({ showDestructEffect: vi.fn() }));

const isOn = ({ relays }: World, id: string) => relays.map((relay) => relay.has({ ids: [id] }).length > 0);

/** One of the people who use a device has just said something in a room that lasts. */
function speakInRoom(personas: readonly Uint8Array[], acting = 0) {
  const world = createWorld();
  const room = makeRoom(world);
  const device = createDevice(world, personas);
  device.on(acting);
  device.joins(room);
  return { world, clock: world.clock, room, device, said: device.says(room) };
}

test('a room with an end that is forgotten on one device lives on for the others, and goes everywhere at its end', async () => {
  const world = createWorld();
  const { clock } = world;
  const room = makeRoom(world, { lifetime: 5 * 24 * 3600, destruct: true });
  const [laptop, phone] = [createDevice(world, [ANN]), createDevice(world, [ANN])];
  for (const device of [laptop, phone]) {
    device.on();
    device.joins(room);
  }
  const said = phone.says(room);
  await clock.pass(MINUTE);
  laptop.forgets(room);
  await clock.pass(DAY);
  expect([laptop.has(room), phone.has(room), phone.archive.size]).toEqual([false, false, 0]);
  expect([world.deletions, isOn(world, said.id), world.files.has(said.file)]).toEqual([[], [true, true], true]);
  await clock.pass(5 * DAY);
  expect([isOn(world, said.id), world.files.has(said.file), phone.archive.size]).toEqual([[false, false], false, 0]);
  expect([laptop.traces(room), phone.traces(room)]).toEqual([[], []]);
  for (const device of [laptop, phone]) await device.off();
});

test('a room that its member has left stays as it is, and goes from their device when it was destroyed since', async () => {
  const { world, clock, room, device: ben, said } = speakInRoom([BEN]);
  leaveSavedRoom(ben.here().records, room.roomId);
  await ben.off();
  ben.on();
  await clock.pass(HOUR);
  expect([ben.has(room), world.deletions, ben.archive.size]).toEqual([true, [], 1]);
  await ben.off();
  room.end();
  ben.on();
  await clock.pass(HOUR);
  expect([ben.has(room), isOn(world, said.id), ben.archive.size]).toEqual([false, [false, false], 0]);
  await ben.off();
});

test('with a silent relay nothing can be read here any more, and the rest is finished when it is back', async () => {
  const { world, clock, room, device: ben, said } = speakInRoom([BEN]);
  await clock.pass(MINUTE);
  world.relays[1].mood = 'silent';
  world.server.isAway = true;
  room.end();
  ben.hears(room);
  await clock.pass(10_000);
  expect([ben.has(room), ben.archive.size, ben.here().page.stage.shown]).toEqual([false, 0, null]);
  await clock.pass(HOUR);
  expect([isOn(world, said.id), ben.keepsMaterial(room)]).toEqual([[false, true], true]);
  const noted = () => recentSelfDestructs(ben.here().page.store, clock.nowMs() / 1000).length;
  expect([noted(), showDestructEffect.mock.calls.length]).toEqual([1, 1]);

  await ben.off();
  await clock.pass(DAY);
  world.relays[1].mood = 'well';
  world.server.isAway = false;
  ben.on();
  await clock.pass(HOUR);
  expect([isOn(world, said.id), world.files.size, ben.traces(room), noted()]).toEqual([[false, false], 0, [], 1]);
  await ben.off();
});

test('of two windows one removes the room and says so, and the other only leaves it', async () => {
  const world = createWorld();
  const { clock } = world;
  const room = makeRoom(world);
  const one = createDevice(world, [BEN]);
  const other = createDevice(world, [BEN], one.disk);
  for (const window of [one, other]) {
    window.on();
    window.joins(room);
  }
  await clock.pass(MINUTE);
  room.end();
  for (const window of [one, other]) window.hears(room);
  await clock.pass(HOUR);
  expect(showDestructEffect).toHaveBeenCalledOnce();
  for (const window of [one, other]) {
    expect([window.has(room), window.here().page.stage.shown?.link]).toEqual([false, undefined]);
    await window.off();
  }
});

test('a person who tidies up takes nothing from another persona, and a room that destroys itself goes from both', async () => {
  const world = createWorld();
  const { clock } = world;
  const room = makeRoom(world);
  const [laptop, elsewhere] = [createDevice(world, [ANN, BEN]), createDevice(world, [CLEO])];
  laptop.on(1);
  laptop.joins(room, true);
  const bens = laptop.says(room);
  await laptop.off();
  laptop.on(0);
  laptop.joins(room);
  const anns = laptop.says(room);
  await clock.pass(MINUTE);
  const running = laptop.tidiesUp(room);
  await clock.pass(HOUR);
  const result = await running;
  expect(result?.localRetained ?? result?.refused).toBeUndefined();
  expect([isOn(world, anns.id), isOn(world, bens.id)]).toEqual([
    [false, false],
    [true, true],
  ]);
  expect([laptop.has(room), laptop.archive.size]).toEqual([false, 1]);
  await laptop.off();
  laptop.on(1);
  expect([laptop.has(room), laptop.keepsInvitation(room)]).toEqual([true, true]);

  await laptop.off();
  laptop.on(0);
  laptop.joins(room);
  await clock.pass(MINUTE);
  room.end();
  laptop.hears(room);
  await clock.pass(HOUR);
  expect([laptop.archive.size, isOn(world, bens.id)]).toEqual([0, [false, false]]);
  await laptop.off();
  laptop.on(1);
  await clock.pass(DAY);
  expect([laptop.has(room), laptop.traces(room)]).toEqual([false, []]);
  for (const device of [laptop, elsewhere]) await device.off();
});

test('a program that ends at any moment leaves nothing of the room, for any person who uses the device next', async () => {
  // a program that ends before its third write has not even noted that the room is gone
  for (let writes = 3; writes < 30; writes++) {
    const { world, clock, room, device: laptop, said } = speakInRoom([ANN, BEN], 1);
    await clock.pass(MINUTE);
    room.end();
    laptop.here().endsAfter(writes);
    laptop.hears(room);
    await clock.pass(MINUTE);
    await laptop.off();
    laptop.on(0);
    await clock.pass(HOUR);
    const left = [isOn(world, said.id), world.files.size, laptop.archive.size, laptop.traces(room)];
    expect(left, `It ended after ${writes} changes`).toEqual([[false, false], 0, 0, []]);
    const noted = recentSelfDestructs(laptop.here().page.store, clock.nowMs() / 1000);
    expect(noted, `It ended after ${writes} changes`).toHaveLength(1);
    await laptop.off();
  }
});

test('a member withdraws the route of a room at home before they tidy it up, and its end withdraws it by itself', async () => {
  const { world, clock, room, device: ben, said } = speakInRoom([BEN]);
  await clock.pass(MINUTE);
  ben.disk.atHome.add(room.roomId);
  const stopped = expect(ben.tidiesUp(room)).rejects.toThrow(
    'Withdraw this room’s Yarnel permissions before public cleanup.',
  );
  await clock.pass(HOUR);
  await stopped;
  expect([ben.has(room), isOn(world, said.id)]).toEqual([true, [true, true]]);
  room.end();
  ben.hears(room);
  await clock.pass(HOUR);
  expect([ben.has(room), isOn(world, said.id), ben.keepsMaterial(room)]).toEqual([false, [false, false], false]);
  await ben.off();
});

test('relays that may not be asked about a room at home are not blamed for their silence', async () => {
  const { world, clock, room, device: ben, said } = speakInRoom([BEN]);
  await clock.pass(MINUTE);
  world.relays[1].mood = 'silent';
  const running = ben.tidiesUp(room);
  await clock.pass(HOUR);
  expect(await running).toMatchObject({ localRetained: expect.any(String) });
  // Ben comes back, and takes the room to his own relay
  ben.joins(room);
  ben.disk.atHome.add(room.roomId);
  world.relays[1].mood = 'well';
  await clock.pass(40 * DAY);
  expect([ben.here().said.join(), isOn(world, said.id)]).toEqual(['', [false, true]]);
  ben.disk.atHome.clear();
  await clock.pass(DAY);
  expect(isOn(world, said.id)).toEqual([false, false]);
  await ben.off();
});

test('a full disk keeps nothing of a room from being deleted', async () => {
  const { world, clock, room, device: ben, said } = speakInRoom([BEN]);
  await clock.pass(MINUTE);
  const { get, set, keys } = ben.storage;
  const sizeOf = (key: string) => get(key)?.length ?? 0;
  const size = () => keys().reduce((total, key) => total + sizeOf(key), 0);
  const most = size() + 1000;
  vi.spyOn(ben.storage, 'set').mockImplementation((key, text) => {
    if (size() - sizeOf(key) + text.length > most) throw new Error('The disk is full.');
    set(key, text);
  });
  room.end();
  ben.hears(room);
  await clock.pass(HOUR);
  expect([isOn(world, said.id), world.files.size, ben.archive.size, ben.traces(room)]).toEqual([
    [false, false],
    0,
    0,
    [],
  ]);
  await ben.off();
});

test('a person who tidies up leaves nothing that was still on its way while they were asked', async () => {
  const { world, clock, room, device: ben, said } = speakInRoom([BEN]);
  await clock.pass(MINUTE);
  const plan = ben.here().tidyUpPlan(room.roomId);
  const whileAsked = ben.says(room);
  const running = plan?.run();
  const whileLeaving = ben.says(room);
  await clock.pass(HOUR);
  expect((await running)?.localRetained).toBeUndefined();
  for (const { id } of [said, whileAsked, whileLeaving]) expect(isOn(world, id)).toEqual([false, false]);
  expect([world.files.size, ben.keepsMaterial(room), ben.traces(room)]).toEqual([0, false, []]);
  await ben.off();
});

test('a person who tidies up on a full disk leaves nothing on relays, and hears when the rest cannot be finished', async () => {
  const { world, clock, room, device: ben, said } = speakInRoom([BEN]);
  await clock.pass(MINUTE);
  const full = vi.spyOn(ben.storage, 'set').mockImplementation(() => {
    throw new DOMException('The disk is full.', 'QuotaExceededError');
  });
  world.server.isAway = true;
  const stopped = expect(ben.tidiesUp(room)).rejects.toThrow('The disk is full.');
  await clock.pass(HOUR);
  await stopped;
  expect([isOn(world, said.id), ben.has(room)]).toEqual([[false, false], false]);
  full.mockRestore();
  await ben.off();
});

test('words whose key is no longer here are never reported as deleted', async () => {
  const { world, clock, room, device: ben, said } = speakInRoom([BEN]);
  // the first month in which a key counts as unused changes nothing: the clock may be wrong
  for (const days of [366, 30]) {
    await clock.pass(days * DAY);
    ben.joins(makeRoom(world));
  }
  const running = ben.tidiesUp(room);
  await clock.pass(HOUR);
  const result = await running;
  expect(result && tidyUpSummary(result).text).toContain('could not be checked');
  expect([ben.has(room), isOn(world, said.id)]).toEqual([false, [true, true]]);
  await ben.off();
});

test('what was written to relays from which the person reads nothing is found there, too', async () => {
  const world = createWorld();
  const { clock } = world;
  const room = makeRoom(world);
  const ben = createDevice(world, [BEN]);
  ben.on();
  const [one, two] = RELAYS.map((url, index) => ({ url, read: index === 0, write: true }));
  for (const scope of ['default', `room:${room.roomId}`]) ben.here().page.relays.choices.save(scope, [one, two]);
  ben.joins(room);
  const said = ben.says(room);
  await clock.pass(MINUTE);
  const running = ben.tidiesUp(room);
  await clock.pass(HOUR);
  expect((await running)?.localRetained).toBeUndefined();
  expect(isOn(world, said.id)).toEqual([false, false]);
  await ben.off();
});

test('a signer that never answers keeps no other room from being deleted', async () => {
  const world = createWorld();
  const { clock } = world;
  const rooms = [0, 1].map(() => makeRoom(world));
  const ben = createDevice(world, [BEN]);
  ben.on();
  for (const room of rooms) ben.joins(room);
  const said = rooms.map((room) => ben.says(room));
  for (const { secret } of rooms) {
    const tags = [
      ['d', oldReadPositionId(deriveRoom(secret).roomKey)],
      ['l', READ_POSITION_LABEL],
    ];
    world.relays[0].add(signEvent({ kind: 30078, created_at: clock.nowMs() / 1000, tags, content: '' }, BEN));
  }
  await clock.pass(MINUTE);
  const { signer } = ben.here().person.account.current ?? {};
  if (!signer) throw new Error('Ben is not signed in.');
  vi.spyOn(signer, 'signEvent').mockReturnValue(new Promise(() => {}));
  for (const room of rooms) {
    room.end();
    ben.hears(room);
  }
  await clock.pass(HOUR);
  expect(said.map(({ id }) => isOn(world, id))).toEqual([
    [false, false],
    [false, false],
  ]);
  await ben.off();
});

test.each([0, 1])(
  'a stranger who lures one persona into a room by a link of their own cannot end it for the others at the device (%i)',
  async (acting) => {
    const { world, clock, room, device: laptop, said } = speakInRoom([ANN, BEN], 1);
    const { secret, roomId } = room;
    const lure = { ...makeRoom(world, { lifetime: 3600, destruct: true }), secret, roomId };
    await clock.pass(MINUTE);
    await laptop.off();
    laptop.on(0);
    laptop.joins(lure);
    await clock.pass(MINUTE);
    for (const persona of [acting, 0, 1]) {
      await laptop.off();
      laptop.on(persona);
      await clock.pass(DAY);
    }
    expect([laptop.has(room), isOn(world, said.id), laptop.archive.size]).toEqual([true, [true, true], 1]);
    await laptop.off();
    laptop.on(0);
    expect(laptop.has(lure)).toBe(false);
    await laptop.off();
  },
);
