import { beforeEach, expect, test, vi } from 'vitest';
import { seeds } from '../../testing/seeds.ts';
import { KINDS } from '../session/kit.ts';

import { changeKey, createBoard, keep, namesOn, remove, stand, write } from './kept-board-fixture.ts';
import type { Device, World } from './serve-board-fixture.ts';

vi.mock('../crypto/nostr-keys.ts', () => import('../../testing/quick-crypto.ts'));
vi.mock('../crypto/nip44.ts', () => import('../../testing/quick-crypto.ts'));

// there are no other threads here
beforeEach(() => void vi.spyOn(console, 'warn').mockImplementation(() => {}));

const DAY_MS = 24 * 60 * 60 * 1000;

type Ending = {
  readonly staying: readonly Device[];
  readonly removed: Iterable<Device>;
  readonly kept: readonly string[];
};

/**
 * The problems at the end: all who stay must have one board in its newest epoch, with all edits, and removed members must have been told.
 */
async function findProblems({ staying, removed, kept }: Ending): Promise<readonly string[]> {
  const problems: string[] = [];
  const standing = await Promise.all(staying.map(stand));
  const epoch = Math.max(...standing.map(({ counters }) => counters?.currentEpoch ?? 0));
  for (const [index, { counters, unsent }] of standing.entries()) {
    const { currentEpoch, epochEntry } = counters ?? {};
    const isThere = currentEpoch === epoch && !epochEntry && unsent === 0;
    if (!isThere) {
      problems.push(`${staying[index]?.name} in ${currentEpoch} ${epochEntry?.status ?? ''}, ${unsent} unsent`);
    }
  }
  for (const device of removed) if (!(await stand(device)).ended) problems.push(`${device.name} is still there`);
  const boards = new Set(staying.map(namesOn));
  const names = [...boards][0]?.split(',') ?? [];
  for (const name of kept) if (!names.includes(name)) problems.push(`${name} is missing`);
  return boards.size > 1 ? [...problems, ...[...boards].map(String)] : problems;
}

async function expectOneBoard({ clock, relays }: World, devices: readonly Device[], ending: Ending): Promise<void> {
  for (const relay of relays) Object.assign(relay, { isSilent: false, calm: true });
  for (const device of devices) {
    device.wake();
    if (!device.session()) device.open();
  }
  let problems: readonly string[] = ['nobody has looked'];
  for (let minutes = 0; minutes < 60 && problems.length > 0; minutes++) {
    await clock.pass(60_000);
    problems = await findProblems(ending);
  }
  expect(problems).toEqual([]);
}

test('a member is removed while all members type', async () => {
  const { world, ann, ben, carl, dora } = await createBoard();
  const { clock } = world;
  for (const [index, device] of [ann, ben, carl, dora].entries()) void write(device, `first ${index}`);
  await clock.pass(20_000);
  expect(new Set([ann, ben, carl, dora].map(namesOn))).toEqual(new Set(['first 0,first 1,first 2,first 3']));

  void remove(ann, ben);
  for (let at = 10; at < 30; at++) {
    void write(ben, `late ${at}`)?.catch(() => {});
    void write(carl, `carl ${at}`);
    void write(dora, `dora ${at}`);
    await clock.pass(500);
  }
  await clock.pass(60_000);
  const names = namesOn(ann)?.split(',') ?? [];
  expect(new Set([ann, carl, dora].map(namesOn)).size).toBe(1);
  for (let at = 10; at < 30; at++) expect(names).toEqual(expect.arrayContaining([`carl ${at}`, `dora ${at}`]));
  expect(names).not.toContain('late 29');
  for (const device of [ann, carl, dora]) {
    expect(await stand(device)).toMatchObject({ counters: { currentEpoch: 1, epochEntry: null }, unsent: 0 });
  }
  expect(await stand(ben)).toMatchObject({ ended: { kind: 'removed' } });
});

/** Random numbers that are the same in each run. */
function createRandom(seed: number): () => number {
  let state = seed;
  return () => {
    state = (state * 1_103_515_245 + 12_345) % 2 ** 31;
    return state / 2 ** 31;
  };
}

const SEEDS = seeds('1', 3);

test.each([...SEEDS.map((seed) => [seed, 1] as const), ...SEEDS.map((seed) => [seed, 2] as const)])(
  'two members are removed while computers sleep and wake: %i, by %i computers of the keeper',
  async (seed, computers) => {
    const random = createRandom(seed);
    const { world, ann, ben, carl, dora } = await createBoard(random);
    const { clock, relays } = world;
    const phone = await world.addDevice(3, 32);
    phone.open();
    const keepers = [ann];
    if (computers === 2) {
      const other = await world.addDevice(1, 12);
      await keep(other);
      other.open();
      keepers.push(other);
    }
    const devices = [...keepers, ben, carl, dora, phone];
    const staying = [...keepers, carl, phone];
    for (const [index, device] of devices.entries()) void write(device, `first ${index}`);
    await clock.pass(20_000);
    for (const relay of relays) relay.calm = false;

    const kept: string[] = [];
    const leaving = [ben, dora];
    const removed = new Set<Device>();
    for (let step = 0; step < 60; step++) {
      const device = devices[Math.floor(random() * devices.length)] as Device;
      const dice = random();
      if (!device.isOn()) device.open();
      else if (dice < 0.6) {
        const name = `step ${step}`;
        write(device, name)?.then(
          () => staying.includes(device) && kept.push(name),
          () => {},
        );
      } else if (dice < 0.7) device.kill();
      else if (dice < 0.8) device.sleep();
      else device.wake();
      if (step > 15 && random() < 0.1) {
        // both computers may remove a member in the same moment, also the same one
        const acting = keepers.filter(() => random() < 0.7);
        for (const keeper of acting) {
          const next = leaving[Math.floor(random() * leaving.length)];
          if (!next || !keeper.session()) continue;
          void remove(keeper, next).then(
            (isBegun) => isBegun && removed.add(next),
            () => {},
          );
        }
      }
      const relay = relays[step % relays.length];
      if (relay && random() < 0.05) relay.isSilent = !relay.isSilent;
      await clock.pass(Math.floor(random() ** 3 * 60_000));
    }
    await expectOneBoard(world, devices, { staying, removed, kept });
  },
  600_000,
);

test.each(SEEDS)(
  'a device sleeps through three changes of key, which a relay keeps to itself for a day: %i',
  async (seed) => {
    const random = createRandom(seed);
    const { world, ann, ben, carl, dora } = await createBoard(random);
    const { clock, relays } = world;
    const phone = await world.addDevice(3, 32);
    phone.open();
    const devices = [ann, ben, carl, dora, phone];
    await clock.pass(20_000);
    const kept: string[] = [];
    const type = (device: Device, name: string) =>
      void write(device, name)?.then(
        () => kept.push(name),
        () => {},
      );
    for (const device of devices) type(device, `first ${device.name}`);
    await clock.pass(20_000);
    expect(kept).toHaveLength(devices.length);
    // this edit may be on its way by then, or not
    type(phone, 'last of the phone');
    await clock.pass(Math.floor(random() * 1_000));
    if (random() < 0.5) phone.sleep();
    else phone.kill();

    const until = clock.nowMs() + DAY_MS;
    const quiet = relays[Math.floor(random() * relays.length)] as (typeof relays)[number];
    quiet.hides = ({ kind }) => kind === KINDS.ROOM_REKEY && clock.nowMs() < until;
    for (const relay of relays) relay.calm = random() < 0.5;
    const changes = [() => remove(ann, ben), () => changeKey(ann, { kind: 'replace-link' }), () => remove(ann, dora)];
    for (const [index, begin] of changes.entries()) {
      const isDone = async () => ((await stand(ann)).counters?.currentEpoch ?? 0) > index;
      while (!(await isDone())) {
        void begin().catch(() => {});
        type(carl, `carl ${clock.nowMs()}`);
        await clock.pass(Math.floor(random() * 60_000));
      }
    }
    if (random() < 0.5) await clock.sleep(DAY_MS);
    await expectOneBoard(world, devices, { staying: [ann, carl, phone], removed: [ben, dora], kept });
  },
  600_000,
);
