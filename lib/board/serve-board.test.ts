import { beforeEach, expect, test, vi } from 'vitest';
import { signEvent } from '../nostr/event.ts';
import { BOARD_RECORD_KIND, BOARD_UPDATE_KIND } from './encoding/kinds.ts';
import { recordBody, signRecord } from './record/record-fixture.ts';
import { createRelayPace } from './relays/budget.ts';
import { createWorld, type Device } from './serve-board-fixture.ts';
import { createMember } from './wire/wire-fixture.ts';

vi.mock('../crypto/nostr-keys.ts', () => import('../../testing/quick-crypto.ts'));
vi.mock('../crypto/nip44.ts', () => import('../../testing/quick-crypto.ts'));
vi.mock('../crypto/secret-box.ts', () => import('../../testing/quick-crypto.ts'));

// there are no other threads here, and programs are killed
beforeEach(() => void vi.spyOn(console, 'warn').mockImplementation(() => {}));

/** Two people who have the board open. */
async function createPair() {
  const world = createWorld(() => 0.5);
  for (const relay of world.relays) relay.calm = true;
  const ann = await world.addDevice(1, 11);
  const ben = await world.addDevice(2, 21);
  for (const device of [ann, ben]) device.open();
  const names: string[] = [];

  /** Gives how many milliseconds that took. */
  async function until(isSo: () => unknown, stepMs = 100): Promise<number> {
    for (let passed = 0; passed < 600_000; passed += stepMs) {
      if (await isSo()) return passed;
      await world.clock.pass(stepMs);
    }
    throw new Error('not in ten minutes');
  }

  const hasAll = (device: Device) => {
    const columns = device.session()?.snapshot().columns ?? [];
    return (
      columns
        .map(({ name }) => name)
        .sort()
        .join() === names.toSorted().join()
    );
  };

  /** Adds a list, which the others are to see. */
  function write({ session }: Device): Promise<unknown> | undefined {
    const name = `list ${names.length}`;
    names.push(name);
    return session()?.dispatch({ type: 'addColumn', name });
  }

  await until(() => ann.session() && ben.session());
  return { world, ann, ben, names, until, hasAll, write };
}

const isAllSent = async ({ rows }: Device) => (await rows((all) => all.outbox.all())).length === 0;

test('both members get an edit exactly once, wherever it is on its way when the program is killed', async () => {
  const { ann, ben, names, until, hasAll, write } = await createPair();
  await until(() => ann.stepsTaken() > 100, 1_000);
  /** From the press to the last relay's answer. */
  let steps = 0;
  for (let at = -1; at < steps; at++) {
    const before = ann.stepsTaken();
    if (at >= 0) ann.killAfter(at);
    let isStored = false;
    void write(ann)?.then(() => {
      isStored = true;
    });
    await until(async () => !ann.isOn() || (isStored && (await isAllSent(ann))));
    if (at < 0) steps = ann.stepsTaken() - before;
    if (!ann.isOn()) ann.open();
    await until(() => ann.session());
    // the writer was not told that the edit is kept
    if (!isStored && !hasAll(ann)) names.pop();
    await until(async () => (await isAllSent(ann)) && hasAll(ann) && hasAll(ben));
  }
  expect(steps).toBeGreaterThan(20);
});

test('two minutes after one of three relays falls silent, members get each other’s edits within seconds again', async () => {
  const { world, ann, ben, until, hasAll, write } = await createPair();
  const [silent] = world.relays;
  if (silent) silent.isSilent = true;
  const waits: number[] = [];
  for (let round = 0; round < 12; round++) {
    await Promise.all([write(ann), write(ben), world.clock.pass(0)]);
    waits.push(await until(() => hasAll(ann) && hasAll(ben)));
    await world.clock.pass(20_000);
  }
  expect(Math.max(...waits)).toBeLessThan(150_000);
  expect(Math.max(...waits.slice(-6))).toBeLessThan(3_000);
});

test('thousands of events that strangers send to the board make no difference', async () => {
  const { world, ann, ben, until, hasAll, write } = await createPair();
  for (let count = 0; count < 3; count++) await Promise.all([write(ann), world.clock.pass(1_000)]);
  await until(() => hasAll(ben));
  const real = [...(world.relays[0]?.kept.values() ?? [])].filter(({ kind }) => kind === BOARD_UPDATE_KIND);
  const stranger = new Uint8Array(32).fill(99);
  for (let number = 0; number < 3_000; number++) {
    const { kind, tags, content, created_at } = real[number % real.length] as (typeof real)[number];
    const text = number % 2 ? content : `${number} ${content.slice(10)}`;
    const junk = signEvent({ kind, tags, content: text, created_at: created_at + (number % 20) }, stranger);
    for (const relay of world.relays) relay.keep(junk);
  }
  const carl = await world.addDevice(3, 31);
  carl.open();
  const waits = [await until(() => carl.session() && hasAll(carl))];
  await Promise.all([write(carl), world.clock.pass(0)]);
  waits.push(await until(() => hasAll(ann) && hasAll(ben)));
  expect(Math.max(...waits)).toBeLessThan(5_000);
});

test('all members follow at once when the keeper moves the board', async () => {
  const { world, ann, ben, until } = await createPair();
  await world.clock.pass(5_000);
  const places = ['wss://a.example/', 'wss://b.example/', 'wss://c.example/'];
  const keeper = await createMember(0, 1, 2, 'record');
  const first = recordBody(keeper.person, { relays: places });
  const moved = signRecord({ ...first, seq: 1, prev: signRecord(first).id, relays: places.slice(1) });
  const socket = world.relays[0]?.openSocket();
  await world.clock.pass(1_000);
  socket?.send(JSON.stringify(['EVENT', keeper.send(BOARD_RECORD_KIND, 'r', { rec: moved })]));
  const hasMoved = ({ rows }: Device) => rows(async (all) => (await all.get('records', 0))?.currentId === moved.id);
  expect(await until(async () => (await hasMoved(ann)) && (await hasMoved(ben)))).toBeLessThan(2_000);
});

test('two boards in one window together send no more than a relay takes from one address', async () => {
  const { clock, relays, addDevice } = createWorld(() => 0.5);
  for (const relay of relays) relay.calm = true;
  const pace = createRelayPace(clock);
  const windows = [await addDevice(1, 11, pace), await addDevice(2, 21, pace)];
  for (const board of windows) board.open();
  await clock.pass(60_000);
  for (const { session } of windows) void session()?.dispatch({ type: 'setName', name: 'x'.repeat(600_000) });
  /** How many events came in each minute. */
  const counts: number[] = [];
  for (let minute = 0; minute < 2; minute++) {
    const before = relays[0]?.kept.size ?? 0;
    await clock.pass(60_000);
    counts.push((relays[0]?.kept.size ?? 0) - before);
  }
  expect(Math.min(...counts)).toBeGreaterThan(5);
  // each takes three frames, and relays take 240 frames
  expect(Math.max(...counts)).toBeLessThan(40);
});
