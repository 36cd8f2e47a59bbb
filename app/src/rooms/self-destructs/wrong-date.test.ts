import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { seededRandom } from '../../../../testing/moody-relay.ts';
import { seeds } from '../../../../testing/seeds.ts';
import { DESTRUCT_STATUS } from '../../room/endings/end-texts.ts';
import { createDevice, createWorld, makeRoom } from './destruct-fixture.ts';

vi.mock('../../../../lib/crypto/nostr-keys.ts', () => import('../../../../testing/quick-crypto.ts'));
vi.mock('../../room/endings/destruct-effect.tsx', () => ({ showDestructEffect() {} }));

const [ANN, BEN] = [1, 2].map((digit) => new Uint8Array(32).fill(digit)) as [Uint8Array, Uint8Array];
const [SECOND, MINUTE, HOUR, DAY] = [1000, 60_000, 3_600_000, 86_400_000];
/** How often the program looks at the date. */
const READING = 10 * SECOND;
/** How soon a room is gone, once the date is right. */
const SOON = 5 * MINUTE;
const STEPS = 40;

const SEEDS = seeds(process.env.DATE_FIRST_RUN, 20);

beforeEach(() => void vi.spyOn(console, 'warn').mockReturnValue());
afterEach(() => void vi.restoreAllMocks());

test('a room that is open closes when the date leaps ahead, and goes at once when its time has really come', async () => {
  const world = createWorld(READING);
  const { clock } = world;
  const room = makeRoom(world, { lifetime: HOUR / SECOND, destruct: true });
  const device = createDevice(world, [ANN]);
  device.on();
  device.joins(room);
  await clock.pass(10 * MINUTE);
  const { ended, said, page } = device.here();
  const timeIsOver = () => ended({ roomId: room.roomId, how: 'time', at: room.endsAt ?? 0, destruct: true });
  clock.setBack(-HOUR);
  timeIsOver();
  await clock.pass(MINUTE);
  expect([page.stage.shown, device.archive.size, said]).toEqual([null, 1, [DESTRUCT_STATUS.due.text]]);

  clock.setBack(HOUR);
  device.joins(room);
  await clock.pass(49 * MINUTE);
  timeIsOver();
  await clock.pass(5 * SECOND);
  expect([device.archive.size, said.at(-1)]).toEqual([0, '']);
  await device.off();
});

test.each(SEEDS)(
  'a date that is wrong for less than two minutes destroys no room, and each goes soon after its end (%i)',
  async (seed) => {
    const random = seededRandom(seed);
    const upTo = (most: number) => Math.ceil(random() * most);
    const world = createWorld(READING);
    const { clock } = world;
    const device = createDevice(world, [ANN, BEN]);
    const start = () => device.on(random() < 0.7 ? 0 : 1);
    const leap = (by: number) => clock.setBack(-by);

    device.on();
    const rooms = [HOUR, 4 * HOUR, 12 * HOUR].map((lifetime) => {
      const room = makeRoom(world, { lifetime: lifetime / SECOND, destruct: true });
      device.joins(room, random() < 0.5);
      return { room, isForgotten: random() < 0.3, endsAt: clock.nowMs() + lifetime, said: device.says(room) };
    });
    await clock.pass(MINUTE);
    for (const { room, isForgotten } of rooms) if (isForgotten) device.forgets(room);
    await clock.pass(MINUTE);

    const happens: readonly (() => Promise<unknown>)[] = [
      () => clock.pass(upTo(HOUR)),
      // while the computer sleeps, the engine's own time rests on some systems and goes on on others
      async () => (random() < 0.5 ? clock.sleep(upTo(HOUR)) : leap(upTo(HOUR))),
      async () => {
        await device.off();
        leap(upTo(HOUR));
        start();
      },
      async () => {
        const by = upTo(random() < 0.5 ? 12 * HOUR : 400 * DAY);
        const isStart = random() < 0.5;
        if (isStart) await device.off();
        leap(by);
        start();
        await clock.pass(upTo(2 * MINUTE - SECOND));
        if (random() < 0.2) await device.off();
        leap(-by);
        await clock.pass(READING);
      },
      async () => {
        const by = upTo(HOUR);
        leap(-by);
        await clock.pass(upTo(10 * MINUTE));
        leap(by);
      },
    ];
    for (let step = 0; step < STEPS; step++) {
      await happens[Math.floor(random() * happens.length)]?.();
      start();
      const isSettled = random() < 0.3;
      if (isSettled) await clock.pass(SOON);
      for (const { room, isForgotten, endsAt, said } of rooms) {
        const stands = [isForgotten || device.archive.has(room.roomId), world.files.has(said.file)];
        if (clock.nowMs() < endsAt) expect(stands, 'a room is gone before its end').toEqual([true, true]);
        else if (isSettled && clock.nowMs() > endsAt + SOON) {
          expect([device.archive.has(room.roomId), world.files.has(said.file)]).toEqual([false, false]);
        }
      }
    }
    await device.off();
  },
);
