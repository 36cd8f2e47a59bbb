import { beforeEach, expect, test, vi } from 'vitest';
import { seededRandom } from '../../testing/moody-relay.ts';
import { BOARD_SNAPSHOT_KIND } from './encoding/kinds.ts';
import { createWorld, type Device } from './serve-board-fixture.ts';

vi.mock('../crypto/nostr-keys.ts', () => import('../../testing/quick-crypto.ts'));
vi.mock('../crypto/nip44.ts', () => import('../../testing/quick-crypto.ts'));
vi.mock('../crypto/secret-box.ts', () => import('../../testing/quick-crypto.ts'));

// there are no other threads here
beforeEach(() => void vi.spyOn(console, 'warn').mockImplementation(() => {}));

const HOUR_MS = 3_600_000;
const DAY_MS = 24 * HOUR_MS;

/** Ann keeps a board. All of them have it open, and two lists are on it. */
async function createBoard() {
  const world = createWorld(() => 0.5);
  const { clock, relays } = world;
  for (const relay of relays) relay.calm = true;
  const [ann, ben, carl] = [await world.addDevice(1, 11), await world.addDevice(2, 21), await world.addDevice(3, 31)];
  for (const device of [ann, ben, carl]) device.open();
  await clock.pass(10_000);
  let lists = 0;
  async function write({ session }: Device, count: number): Promise<void> {
    for (let at = 0; at < count; at++) {
      void session()?.dispatch({ type: 'addColumn', name: `list ${++lists}` });
      await clock.pass(5_000);
    }
  }
  await write(ben, 2);
  const status = ben.session()?.snapshot().columns[0]?.id ?? '';
  void ben.session()?.dispatch({ type: 'createRecord', input: { title: 'Tea', status } });
  await clock.pass(5_000);
  return {
    ...world,
    async pass(minutes: number) {
      for (let minute = 0; minute < minutes; minute++) await clock.pass(60_000);
    },
    ann,
    ben,
    carl,
    write,
    lists: () => lists,
    /** Relays clean up. */
    loseAllBefore(milliseconds: number) {
      for (const relay of relays) relay.forget(({ created_at }) => created_at * 1000 < milliseconds);
    },
  };
}

const listsOn = ({ session }: Device) => session()?.snapshot().columns.length;

test('the keeper gets the edits that relays lost while she was away, and says only then what the board is', async () => {
  const { clock, relays, ann, ben, carl, write, lists, loseAllBefore, pass } = await createBoard();
  ann.kill();
  await write(ben, 5);
  await clock.sleep(2 * DAY_MS);
  loseAllBefore(clock.nowMs());
  // this one builds on those that are lost
  await write(ben, 1);
  carl.kill();
  ann.open();
  await pass(2);
  expect(listsOn(ann)).toBeLessThan(lists());
  expect([...(relays[0]?.kept.values() ?? [])].filter(({ kind }) => kind === BOARD_SNAPSHOT_KIND)).toEqual([]);
  await pass(30);
  expect(listsOn(ann)).toBe(lists());
});

test('a member who was away for a summer takes up the board as the keeper left it, and so does a newcomer', async () => {
  const { clock, ann, ben, carl, write, lists, loseAllBefore, pass, addDevice } = await createBoard();
  carl.kill();
  await write(ben, 5);
  await clock.sleep(100 * DAY_MS);
  const cleanedUpTo = clock.nowMs();
  await pass(20);
  loseAllBefore(cleanedUpTo);
  await write(ben, 1);
  for (const device of [ann, ben]) device.kill();
  await clock.sleep(5 * HOUR_MS);

  const dora = await addDevice(4, 41);
  for (const device of [carl, dora]) device.open();
  await pass(5);
  expect(listsOn(dora)).toBe(lists());
  await pass(30);
  expect(listsOn(carl)).toBe(lists());
});

/** Many more by hand: AWAY_RUNS=500. Those of one seed alone: AWAY_FIRST_RUN=48 AWAY_RUNS=1 */
const RUNS = Number(process.env.AWAY_RUNS ?? 3);
const FIRST_RUN = Number(process.env.AWAY_FIRST_RUN ?? 0);

test.each(Array.from({ length: RUNS }, (_, run) => FIRST_RUN + run))(
  'members come and go, relays lose what they had, and in the end all of them have all of the board (%i)',
  async (seed) => {
    const random = seededRandom(seed);
    const { clock, relays, ann, ben, carl, pass } = await createBoard();
    const devices = [ann, ben, carl];
    const pick = <T>(from: readonly T[]) => from[Math.floor(random() * from.length)] as T;
    const kept: string[] = [];
    for (let step = 0; step < 25; step++) {
      const device = pick(devices);
      const dice = random();
      if (dice < 0.2 && device.isOn()) device.kill();
      else if (!device.isOn()) device.open();
      else if (dice < 0.9) {
        const name = `step ${step} ${random() < 0.2 ? 'x'.repeat(60_000) : ''}`;
        device
          .session()
          ?.dispatch({ type: 'addColumn', name })
          .then(
            () => kept.push(name),
            () => {},
          );
      }
      await pass(random() ** 4 * 20);
      await clock.pass(random() * 20_000);
      if (random() < 0.1) await clock.sleep(random() * 40 * DAY_MS);
      const oldest = clock.nowMs() / 1000 - random() ** 4 * 30 * 24 * 3600;
      const losing = random() < 0.15 ? relays : random() < 0.2 ? [pick(relays)] : [];
      for (const relay of losing) relay.forget(({ created_at }) => created_at < oldest);
    }
    for (const device of devices) if (!device.isOn()) device.open();
    const isThere = () =>
      devices.every(({ session }) => {
        const names = new Set(
          session()
            ?.snapshot()
            .columns.map(({ name }) => name),
        );
        return kept.every((name) => names.has(name)) && names.size === kept.length + 2;
      });
    for (let round = 0; round < 60 && !isThere(); round++) {
      await pass(round < 10 ? 6 : 2);
      if (round >= 10) await clock.sleep(2 * HOUR_MS);
    }
    expect(devices.map(listsOn)).toEqual(devices.map(() => kept.length + 2));
  },
);
