import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { KINDS } from '../../../../lib/room/kinds.ts';
import { createPerson } from '../../../../lib/session/person-fixture.ts';
import { createFakeClock, settleQuickly } from '../../../../testing/fake-clock.ts';
import { createMemoryRelay } from '../../../../testing/memory-relay.ts';
import { seededRandom } from '../../../../testing/moody-relay.ts';
import { seedKeys } from '../../../../testing/seeded-keys.ts';
import { seeds } from '../../../../testing/seeds.ts';
import { createDevice, type Device } from './device-fixture.ts';

vi.mock('../../../../lib/crypto/nostr-keys.ts', () => import('../../../../testing/quick-crypto.ts'));
vi.mock('../../../../lib/crypto/nip44.ts', () => import('../../../../testing/quick-crypto.ts'));

const DAY_MS = 86_400_000;
const STEPS = 40;

beforeEach(() => {
  for (const each of ['warn', 'error'] as const) vi.spyOn(console, each).mockImplementation(() => {});
});
afterEach(() => void vi.restoreAllMocks());

test.each(seeds('0', 15))(
  'whatever two windows learn of a room’s keys, and wherever they end, the device finds all that it has ever shown (%i)',
  async (seed) => {
    const random = seededRandom(seed);
    seedKeys(seededRandom(-1 - seed));
    const world = { clock: createFakeClock(undefined, settleQuickly), relay: createMemoryRelay() };
    const { clock } = world;
    const oneOf = <T>(some: readonly T[]) => some[Math.floor(random() * some.length)] as T;
    const keepers = ['Laptop', 'Phone'].map((name) => createDevice(world, name, { random, keepsRoom: true }));
    const members = ['Ben', 'Cem'].map((name) => createDevice(world, name, { random }));
    const devices = [...keepers, ...members];
    const guests: { readonly pubkey: string; leaves(): Promise<void> }[] = [];

    async function changesKey(device: Device, times = 1): Promise<void> {
      for (let left = times; left > 0; left--) {
        const [window] = [...device.windows].filter(({ isIn }) => isIn);
        const removed = guests.splice(0, random() < 0.5 ? 1 : 0);
        void window?.session.rekey({ removed: removed.map(({ pubkey }) => pubkey) }).catch(() => {});
        await clock.pass(2000);
        for (const guest of removed) await guest.leaves();
      }
    }

    for (const device of devices) await device.opens().comes();
    for (let step = 0; step < STEPS; step++) {
      const device = oneOf(devices);
      const window = oneOf([...device.windows]);
      const dice = random();
      if (dice < 0.25) {
        // what a device dates ahead is shown when its time comes
        if (window?.isIn && device.isRight) void window.session.chat.send(`word ${step}`).catch(() => {});
      } else if (dice < 0.39) {
        if (device.windows.size < 2) await device.opens().comes();
      } else if (dice < 0.45) await window?.ends();
      else if (dice < 0.52) await window?.ends(Math.floor(random() * 6));
      else if (dice < 0.56) window?.line.cut();
      else if (dice < 0.63) window?.line.mend();
      else if (dice < 0.67) {
        const guest = createPerson(world, `Guest ${step}`);
        await guest.comes().catch(() => {});
        if (guest.isHere) await guest.says(`greeting ${step}`).catch(() => {});
        guests.push({ pubkey: guest.pubkey, leaves: guest.goes });
      } else if (dice < 0.76) await changesKey(oneOf(keepers));
      else if (dice < 0.79) await Promise.all(keepers.map((keeper) => changesKey(keeper)));
      else if (dice < 0.88) await changesKey(oneOf(keepers), Math.floor(random() * 40));
      else if (dice < 0.91 && members.includes(device)) {
        await device.endsAll();
        device.leaps(random() < 0.5 ? 0 : random() * 400 * DAY_MS);
      } else {
        for (const one of devices) if (random() < 0.7) await one.endsAll();
        await clock.sleep(random() * 200 * DAY_MS);
      }
      await clock.pass(random() * 20_000);
    }

    for (const device of devices) {
      await device.endsAll();
      device.leaps(0);
    }
    for (const device of devices) {
      const read = new Set((await device.reads()).map(({ id }) => id));
      const missing = [...device.shown].flatMap(([id, text]) => (read.has(id) ? [] : text));
      expect(missing, device.name).toEqual([]);
    }
    const countSaid = () => world.relay.events.filter(({ kind }) => kind === KINDS.CHAT).length;
    const said = countSaid();
    for (const device of devices) await device.reads();
    expect(countSaid(), 'no device says again what it can read again').toBe(said);
    for (const guest of guests) await guest.leaves();
  },
);
