/*
 * Exercises the watches for a room's name and logo with several sessions that meet in one
 * simulated world. A test lets people join, makes a change through one watch, advances the world's
 * clock and compares what the other watches report. Changes travel between sessions through that
 * world, so an expectation about another device holds only once the clock has passed. Absences,
 * key changes and values kept from an earlier visit are all played through the same clock, which
 * lets weeks go by within a test.
 */
import { describe, expect, test, vi } from 'vitest';
import { createPerson } from '../session/person-fixture.ts';
import type { RoomSession } from '../session/room-session.ts';
import { authoritySk, createWorld, openSession, type SessionChanges, type World } from '../session/session-fixture.ts';
import { encodeControlMessage } from './control-message.ts';
import { GREY_DOT } from './logo-image-fixture.ts';
import { type RoomLogo, watchRoomLogo } from './room-logo.ts';
import { type RoomName, watchRoomName } from './room-name.ts';

const DAY_MS = 86_400_000;
const id = 'cd'.repeat(16);

/**
 * Ann is the one person who gets the authority's secret key, so she alone can change the room's
 * key here. For her, `more` is ignored. The short pass at the end lets the join settle before a
 * test goes on.
 */
async function come(world: World, name: string, random = 0, kept?: unknown, more: SessionChanges = {}) {
  const session = openSession(world, name, name === 'Ann' ? { room: { authoritySk } } : more);
  await session.join();
  const onChange = vi.fn<(change: RoomName) => void>();
  const watch = watchRoomName(session, { clock: world.clock, random: () => random, kept, onChange });
  await world.clock.pass(5);
  // The watch closes before its session leaves, so it does not go on working with a session that
  // has ended.
  const leave = async () => {
    watch.close();
    await session.leave();
  };
  return { session, watch, onChange, leave, name: () => watch.current()?.name ?? null };
}
const control = (session: RoomSession) => session.channel('control');

describe('the name of a room', () => {
  test('a new name applies to everybody, and the last change counts on every device', async () => {
    const world = createWorld();
    const [ann, ben] = [await come(world, 'Ann'), await come(world, 'Ben')];
    expect(await ann.watch.rename('  Choir\n')).toMatchObject({ name: 'Choir' });
    await world.clock.pass(5);
    // Exactly one call, and with the trimmed name: the spaces and the line break around "Choir"
    // are gone before the name is sent.
    expect(ben.onChange).toHaveBeenCalledExactlyOnceWith(expect.objectContaining({ name: 'Choir' }));

    // Either name may win. What counts is that Carol, who finds both changes already stored,
    // arrives at the same one as the two who were present.
    await Promise.all([ann.watch.rename('Altos'), ben.watch.rename('Basses')]);
    await world.clock.pass(5);
    const carol = await come(world, 'Carol');
    expect(carol.name()).toMatch(/Altos|Basses/);
    expect([ann.name(), ben.name()]).toEqual([carol.name(), carol.name()]);
    // A zero-width space is not blank to the eye of a simple length check, but nothing is left of
    // it after cleaning.
    await expect(ann.watch.rename('\u200b')).rejects.toThrow('a room name cannot be empty');
  });

  test('a name cannot be dated ahead, so that it would win for days', async () => {
    const world = createWorld();
    const [ann, eve] = [await come(world, 'Ann'), await come(world, 'Eve')];
    const at = world.clock.nowMs() + DAY_MS;
    // `rename` takes no date, so this message is encoded by hand and sent past the watch, dated
    // one day ahead.
    await control(eve.session).send(encodeControlMessage({ op: 'name', name: 'Mine', id, at }));
    await world.clock.pass(5);
    expect(ann.name()).toBeNull();
  });

  test('removed members cannot rename the room, also when their message arrives together with the new key', async () => {
    const world = createWorld();
    const { clock, relay } = world;
    const ann = await come(world, 'Ann');
    const transport = relay.connect();
    const late: (() => void)[] = [];
    let isLate = false;
    // While `isLate` is set, Ben's events are collected instead of delivered. `unshift` puts the
    // latest in front, so they are later handed over in reverse order of arrival. The signal that
    // stored events have ended is not held back.
    const subscribe: typeof transport.subscribe = (filters, onEvent, onStoredEnd) =>
      transport.subscribe(
        filters,
        (event) => (isLate ? void late.unshift(() => onEvent(event)) : onEvent(event)),
        onStoredEnd,
      );
    const ben = await come(world, 'Ben', 0, undefined, { device: { transport: { ...transport, subscribe } } });
    // Eve's device never learns that she was removed
    const eve = await come(world, 'Eve', 0, undefined, { room: { authority: undefined } });
    // Holding starts before the key changes. Otherwise Ben would learn of the removal first, and
    // the test would miss the case where Eve's message and the new key come together.
    isLate = true;
    await ann.session.rekey({ removed: [eve.session.participant] });
    await clock.pass(600_000);
    await eve.watch.rename('Mine');
    await clock.pass(0);
    isLate = false;
    for (const deliver of late) deliver();
    await clock.pass(60_000);
    // Ben has reached epoch 1 from the held events, and neither he nor Ann has taken the name
    // "Mine".
    expect([ben.session.epoch, ben.name(), ann.name()]).toEqual([1, null, null]);
  });

  test('the name is repeated under a new key, for members who will never have the old one', async () => {
    const world = createWorld();
    const ann = await come(world, 'Ann');
    await ann.watch.rename('Choir');
    await world.clock.pass(70_000);
    // Seventy seconds under an unchanged key bring no repetition: there is still the one message
    // from the renaming.
    expect(control(ann.session).messages()).toHaveLength(1);
    await ann.session.rekey({ scheduled: true });
    await world.clock.pass(70_000);
    // The second message is the repetition under epoch 1. The same waiting time as before now
    // leads to one, so the new key is the cause.
    expect([ann.session.epoch, control(ann.session).messages().length, ann.name()]).toEqual([1, 2, 'Choir']);
  });

  test('one device repeats the name before the relays forget it', async () => {
    const world = createWorld();
    const ann = await come(world, 'Ann');
    const choir = await ann.watch.rename('Choir');
    await ann.leave();

    await world.clock.sleep(25 * DAY_MS);
    // Different random values keep the two devices from acting in step. Both then count two
    // messages, the original and one repetition. If each had repeated the name, there would be
    // three.
    const others = [await come(world, 'Ben', 0), await come(world, 'Carol', 0.5)];
    await world.clock.pass(120_000);
    const told = others.map(({ session }) => control(session).messages().length);
    expect(told).toEqual([2, 2]);
    for (const other of others) await other.leave();

    // This makes 35 days since the renaming. Dan still finds the first `id` and `at`, because a
    // repetition must not pass for a newer change.
    await world.clock.sleep(10 * DAY_MS);
    const dan = await come(world, 'Dan');
    expect(dan.watch.current()).toMatchObject({ name: 'Choir', id: choir.id, at: choir.at });
    await dan.leave();

    // when all members stayed away for too long, the first who knows the name brings it back
    await world.clock.sleep(90 * DAY_MS);
    // The round trip through JSON gives the watch plain data, as storage would. Ann has the name
    // at once from `kept`, while Eve has none until Ann's device has repeated it.
    const back = await come(world, 'Ann', 0, JSON.parse(JSON.stringify(choir)));
    const eve = await come(world, 'Eve');
    expect([back.name(), eve.name()]).toEqual(['Choir', null]);
    await world.clock.pass(60_000);
    expect(eve.name()).toBe('Choir');
  });
});

test('a room logo comes with its picture, and can be removed', async () => {
  const world = createWorld();
  const [ann, ben] = [openSession(world, 'Ann'), openSession(world, 'Ben')];
  for (const session of [ann, ben]) await session.join();
  const onChange = vi.fn<(change: RoomLogo) => void>();
  const options = { clock: world.clock, random: () => 0, onChange: () => {} };
  const annsWatch = watchRoomLogo(ann, options);
  const bensWatch = watchRoomLogo(ben, { ...options, onChange });
  await annsWatch.replace(GREY_DOT);
  await world.clock.pass(5);
  expect(bensWatch.current()?.image).toEqual(GREY_DOT);
  await bensWatch.replace(null);
  await world.clock.pass(5);
  // Ben's watch reports twice, for Ann's picture and for his own removal of it. After a removal
  // `current()` is still a change, with a null image.
  expect([annsWatch.current()?.image, onChange.mock.calls.length]).toEqual([null, 2]);
  await expect(annsWatch.replace({ ...GREY_DOT, width: 9 })).rejects.toThrow('Invalid room logo image');
  annsWatch.close();
  await expect(annsWatch.replace(null)).rejects.toThrow('This room logo has closed');
});

test('a name becomes invalid when its author was removed, also one that was kept from an earlier visit', async () => {
  const world = createWorld();
  const [ann, mallory] = [await come(world, 'Ann'), await come(world, 'Mallory')];
  const bob = createPerson(world, 'Bob');
  await bob.comes();
  await ann.watch.rename('Choir');
  await world.clock.pass(1000);
  const [keep, onChange] = [vi.fn(), vi.fn()];
  const options = { clock: world.clock, random: () => 0 };
  // `keep` plays the part of storage: its last call holds what Bob's device would have kept.
  const watch = watchRoomName(bob.here(), { ...options, onChange: keep });
  await mallory.watch.rename('Mallory’s');
  await world.clock.pass(1000);
  expect(watch.current()?.name).toBe('Mallory’s');
  watch.close();
  // Bob goes before the key changes, so his kept value still has the name from Mallory.
  await bob.goes();
  await ann.session.rekey({ removed: [mallory.session.participant] });
  await world.clock.pass(1000);
  // The removal does not leave the room nameless. Ann's earlier change counts again.
  expect(ann.name()).toBe('Choir');

  // he learns of it late, and must not repeat her name as his own
  await bob.comes();
  const kept = JSON.parse(JSON.stringify(keep.mock.lastCall?.[0]));
  const again = watchRoomName(bob.here(), { ...options, kept, onChange });
  // Two minutes are more than the repetitions in the tests above needed. That Ann still has
  // "Choir" shows that Bob's device did not spread the kept name.
  await world.clock.pass(120_000);
  expect([kept.name, again.current()?.name, ann.name()]).toEqual(['Mallory’s', 'Choir', 'Choir']);
  expect(onChange).toHaveBeenLastCalledWith(expect.objectContaining({ name: 'Choir' }));
});
