import { beforeEach, expect, test, vi } from 'vitest';
import { deriveEpoch } from '../session/kit.ts';
import { prepareBoardInvitation } from './keeper/invitation.ts';
import { createWorld, type Device } from './serve-board-fixture.ts';
import type { BoardCounters, BoardRow } from './store/row-types.ts';
import { BOARD, countingBytes, NOW } from './wire/wire-fixture.ts';

vi.mock('../crypto/nostr-keys.ts', () => import('../../testing/quick-crypto.ts'));
vi.mock('../crypto/nip44.ts', () => import('../../testing/quick-crypto.ts'));

// there are no other threads here
beforeEach(() => void vi.spyOn(console, 'warn').mockImplementation(() => {}));

const authoritySecretKey = new Uint8Array(32).fill(3);
const secret = countingBytes(0);

/** Ann keeps a board, Ben, Carl and Dora are on it, and all of them have it open. */
async function createBoard(random = () => 0.5) {
  const { link: invite } = prepareBoardInvitation({
    authoritySecretKey,
    roomId: deriveEpoch({ epoch: 0, secret }).id,
    boardId: BOARD,
    created: NOW,
    checkpoint: null,
    current: { epoch: 0, secret },
    base: 'https://quendle.example/j/',
    relays: ['wss://a.example/'],
    at: NOW,
  });
  const world = createWorld(random, { invite });
  for (const relay of world.relays) relay.calm = true;
  const ann = await world.addDevice(1, 11);
  await ann.rows(async (rows) => {
    const { joinPhase: _phase, joinedPerson, joinedDevice, ...board } = (await rows.get('boards')) as BoardRow;
    const own = { creationPhase: 'ready', creator: joinedPerson, device: joinedDevice } as const;
    await rows.put('boards', { ...board, ...own } as BoardRow);
    const counters = (await rows.get('counters')) as BoardCounters;
    await rows.put('counters', { ...counters, nextDocSeq: 2 });
    await rows.put('docState', { boardId: BOARD, bytes: Uint8Array.of(0, 0), throughSeq: 1 });
    await rows.put('keeper', { boardId: BOARD, authoritySecretKey, epochZeroSecret: secret });
  });
  const [ben, carl, dora] = [await world.addDevice(2, 21), await world.addDevice(3, 31), await world.addDevice(4, 41)];
  for (const device of [ann, ben, carl, dora]) device.open();
  await world.clock.pass(5_000);
  return { world, ann, ben, carl, dora };
}

const write = (device: Device, name: string) => device.session()?.dispatch({ type: 'addColumn', name });

const namesOn = ({ session }: Device) =>
  session()
    ?.snapshot()
    .columns.map(({ name }) => name)
    .sort()
    .join();

/** As the keeper's press does it. */
async function remove(ann: Device, member: Device): Promise<boolean> {
  const person = await member.rows(async (rows) => (await rows.get('boards'))?.joinedPerson as string);
  const change = { kind: 'remove', people: [person] } as const;
  const isBegun = ann.session()?.turn([], async ({ counters, save }) => {
    if (counters.keeperRekeyHold) return false;
    save({ keeperRekeyHold: { epoch: counters.currentEpoch + 1, intentId: null, change } });
    return true;
  });
  ann.lookAgain();
  return (await isBegun) ?? false;
}

const stand = ({ rows }: Device) =>
  rows(async (all) => ({
    counters: await all.get('counters'),
    unsent: (await all.outbox.all()).length,
    ended: (await all.get('boards'))?.ended,
  }));

test('somebody is removed while everybody types', async () => {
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

/** The same each time. */
function createRandom(seed: number): () => number {
  let state = seed;
  return () => {
    state = (state * 1_103_515_245 + 12_345) % 2 ** 31;
    return state / 2 ** 31;
  };
}

const SEEDS = Number(process.env.SEEDS ?? 3);

test.each(Array.from({ length: SEEDS }, (_, index) => index + 1))(
  'two are removed while lids open and close: %i',
  async (seed) => {
    const random = createRandom(seed);
    const { world, ann, ben, carl, dora } = await createBoard(random);
    const { clock, relays } = world;
    const phone = await world.addDevice(3, 32);
    phone.open();
    const devices = [ann, ben, carl, dora, phone];
    const staying = [ann, carl, phone];
    for (const [index, device] of devices.entries()) void write(device, `first ${index}`);
    await clock.pass(20_000);
    for (const relay of relays) relay.calm = false;

    const kept: string[] = [];
    const leaving = [ben, dora];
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
      const next = leaving[0];
      if (next && step > 15 && random() < 0.1 && ann.session()) {
        void remove(ann, next).then(
          (isBegun) => isBegun && leaving.shift(),
          () => {},
        );
      }
      await clock.pass(Math.floor(random() ** 3 * 60_000));
    }
    for (const relay of relays) Object.assign(relay, { isSilent: false, calm: true });
    for (const device of devices) {
      device.wake();
      if (!device.session()) device.open();
    }
    const epoch = 2 - leaving.length;
    let problems: readonly string[] = [];
    for (let minutes = 0; minutes < 60; minutes++) {
      await clock.pass(60_000);
      const boards = new Set(staying.map(namesOn));
      const missing = kept.filter((name) => !namesOn(ann)?.split(',').includes(name));
      const behind: string[] = [];
      for (const device of staying) {
        const { counters, unsent } = await stand(device);
        const { currentEpoch, epochEntry } = counters ?? {};
        const isThere = currentEpoch === epoch && !epochEntry && unsent === 0;
        if (!isThere) behind.push(`${device.name} in ${currentEpoch} ${epochEntry?.status ?? ''}, ${unsent} unsent`);
      }
      problems = [
        ...missing.map((name) => `${name} is missing`),
        ...behind,
        ...(boards.size > 1 ? [...boards].map(String) : []),
      ];
      if (problems.length === 0) break;
    }
    expect(problems).toEqual([]);
  },
  600_000,
);
