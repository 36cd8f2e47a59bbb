import { beforeEach, expect, test, vi } from 'vitest';
import { createWorld, type Device, type World } from './serve-board-fixture.ts';

vi.mock('../crypto/nostr-keys.ts', () => import('../../testing/quick-crypto.ts'));

// there are no other threads here, and programs are killed
beforeEach(() => void vi.spyOn(console, 'warn').mockImplementation(() => {}));

/** Two people who have the board open. */
async function createPair() {
  const world = createWorld(() => 0.5);
  for (const relay of world.relays) relay.calm = true;
  const ann = await world.addDevice(1, 11);
  const ben = await world.addDevice(2, 21);
  for (const device of [ann, ben]) device.open();
  await world.clock.pass(5_000);
  return { world, ann, ben };
}

const namesOn = (device: Device) =>
  device
    .session()
    ?.snapshot()
    .columns.map(({ name }) => name)
    .sort();

/** Gives how many milliseconds that took. */
async function until(isSo: () => unknown, { clock }: World, mostMs = 600_000): Promise<number> {
  for (let passed = 0; passed <= mostMs; passed += 100) {
    if (await isSo()) return passed;
    await clock.pass(100);
  }
  throw new Error(`not in ${mostMs} ms`);
}

const isAllSent = async ({ rows }: Device) => (await rows((all) => all.outbox.all())).length === 0;

test('wherever an edit is on its way when the engine is killed, both have it in the end, and once', async () => {
  const { world, ann, ben } = await createPair();
  const names: string[] = [];
  /** From the press to the last answer of the last relay. */
  let steps = 0;
  for (let at = -1; at < steps; at += 1) {
    names.push(`list ${100 + at}`);
    const before = ann.stepsTaken();
    if (at >= 0) ann.killAfter(at);
    const isStored = ann.session()?.dispatch({ type: 'addColumn', name: names.at(-1) as string });
    let hasAnswered = false;
    void isStored?.then(() => {
      hasAnswered = true;
    });
    await until(async () => !ann.isOn() || (hasAnswered && (await isAllSent(ann))), world);
    if (at < 0) steps = ann.stepsTaken() - before;
    if (!ann.isOn()) ann.open();
    // nobody was told that it was kept
    if (!hasAnswered) await until(() => ann.session(), world);
    if (!hasAnswered && !namesOn(ann)?.includes(names.at(-1) as string)) names.pop();
    await until(async () => (await isAllSent(ann)) && namesOn(ben)?.join() === names.toSorted().join(), world);
    expect(namesOn(ann)).toEqual(names.toSorted());
  }
  console.info('steps', steps);
}, 600_000);
