import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createFakeClock } from '../../../testing/fake-clock.ts';
import { leaveSavedRoom } from '../records/saved-rooms.ts';
import { recentSelfDestructs } from '../tidy-up/recent-self-destructs.ts';
import { createDevice, createWorld, makeRoom, type World } from './destruct-fixture.ts';

vi.mock('../../../lib/crypto/nostr-keys.ts', () => import('../../../testing/quick-crypto.ts'));

const [ANN, BEN, CLEO] = [1, 2, 3].map((digit) => new Uint8Array(32).fill(digit)) as [
  Uint8Array,
  Uint8Array,
  Uint8Array,
];
const [MINUTE, HOUR, DAY] = [60_000, 3_600_000, 86_400_000];
const settle = () => new Promise<void>((resolve) => setImmediate(resolve));

beforeEach(() => {
  vi.spyOn(console, 'warn').mockReturnValue();
  showDestructEffect.mockClear();
});
afterEach(() => void vi.restoreAllMocks());

vi.mock('../room/endings/destruct-effect.tsx', () => ({ showDestructEffect }));
const { showDestructEffect } = vi.hoisted(() => ({ showDestructEffect: vi.fn() }));

const isOn = ({ relays }: World, id: string) => relays.map((relay) => relay.has({ ids: [id] }).length > 0);

test('a room with an end that is forgotten on one device lives on for the others, and goes everywhere at its end', async () => {
  const clock = createFakeClock(undefined, settle);
  const world = createWorld(clock);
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

test('a room that somebody has left stays as it is, and goes from their device when it was destroyed since', async () => {
  const clock = createFakeClock(undefined, settle);
  const world = createWorld(clock);
  const room = makeRoom(world, { lifetime: null, destruct: false });
  const ben = createDevice(world, [BEN]);
  ben.on();
  ben.joins(room);
  const said = ben.says(room);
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
  const clock = createFakeClock(undefined, settle);
  const world = createWorld(clock);
  const room = makeRoom(world, { lifetime: null, destruct: false });
  const ben = createDevice(world, [BEN]);
  ben.on();
  ben.joins(room);
  const said = ben.says(room);
  await clock.pass(MINUTE);
  world.relays[1].mood = 'silent';
  world.server.isAway = true;
  room.end();
  ben.hears(room);
  await clock.pass(10_000);
  expect([ben.has(room), ben.archive.size, ben.here().page.stage.shown]).toEqual([false, 0, null]);
  expect(ben.here().said).toContain('This room self-destructed.');
  await clock.pass(HOUR);
  expect([isOn(world, said.id), ben.keepsMaterial(room)]).toEqual([[false, true], true]);
  const noted = () => recentSelfDestructs(ben.here().page.store, clock.nowMs() / 1000).length;
  expect([noted(), showDestructEffect.mock.calls.length]).toEqual([0, 0]);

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
  const clock = createFakeClock(undefined, settle);
  const world = createWorld(clock);
  const room = makeRoom(world, { lifetime: null, destruct: false });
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
  const heard = [one, other].map(
    (window) => window.here().said.filter((text) => text.includes('self-destructed')).length,
  );
  expect(heard.toSorted()).toEqual([0, 1]);
  for (const window of [one, other]) {
    expect([window.has(room), window.here().page.stage.shown?.link]).toEqual([false, undefined]);
    await window.off();
  }
});

test('whoever tidies up takes nothing from another persona, and a room that destroys itself goes from both', async () => {
  const clock = createFakeClock(undefined, settle);
  const world = createWorld(clock);
  const room = makeRoom(world, { lifetime: null, destruct: false });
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
