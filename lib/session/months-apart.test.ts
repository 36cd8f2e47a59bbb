import { beforeEach, expect, test, vi } from 'vitest';
import { createMemoryArchive } from '../../testing/memory-archive.ts';
import { createIntruder } from './intruder-fixture.ts';
import { createPerson, type Person } from './person-fixture.ts';
import { authoritySk, createWorld, type World } from './session-fixture.ts';

vi.mock('../crypto/nostr-keys.ts', () => import('../../testing/quick-crypto.ts'));
vi.mock('../crypto/nip44.ts', () => import('../../testing/quick-crypto.ts'));
const keeper = vi.hoisted(() => ({ hasEarlierVersion: false }));
vi.mock('../room/epochs/newcomer-notice.ts', async (load) => {
  const notice = await load<typeof import('../room/epochs/newcomer-notice.ts')>();
  const newcomerTags: typeof notice.newcomerTags = (...rekey) =>
    keeper.hasEarlierVersion ? [] : notice.newcomerTags(...rekey);
  return { ...notice, newcomerTags };
});

const DAY_MS = 86_400_000;

beforeEach(() => void vi.spyOn(console, 'warn').mockImplementation(() => {}));

/** Ann keeps the room, and Ben is in it. Every other month she removes somebody, and Mallory first. Both close the program in between. */
async function createRoom(removals: number) {
  const world = createWorld();
  const { clock } = world;
  const person = (name: string, room = {}) =>
    createPerson(world, name, { room, device: { archive: createMemoryArchive() } });
  const [ann, ben] = [person('Ann', { authoritySk }), person('Ben')];
  const mallory = await createIntruder(world);
  for (let removal = 0; removal < removals; removal++) {
    for (const each of [ann, ben]) await each.comes();
    await ann.here().rekey({ removed: [removal === 0 ? mallory.pubkey : `${removal}`.repeat(64)] });
    await clock.pass(1000);
    for (const each of [ann, ben]) await each.goes();
    await clock.sleep(60 * DAY_MS);
  }
  return { world, person, ben, mallory };
}

async function letIn({ clock }: World, guest: Person, by: Person): Promise<void> {
  for (const each of [by, guest]) await each.comes();
  await clock.pass(5000);
  by.here().letIn(guest.pubkey);
  await clock.pass(30_000);
}

test.each([
  [1, false],
  [2, false],
  [3, false],
  [2, true],
])(
  'after %i removals, months apart, a member lets in a newcomer, who later lets in the next (an earlier version removed them: %s)',
  async (removals, hasEarlierVersion) => {
    keeper.hasEarlierVersion = hasEarlierVersion;
    const { world, person, ben, mallory } = await createRoom(removals);
    const [dot, eve] = [person('Dot'), person('Eve')];
    await letIn(world, dot, ben);
    await dot.says('Hello');
    expect(ben.reads()).toEqual(['Dot: Hello']);

    for (const each of [ben, dot]) await each.goes();
    await world.clock.sleep(60 * DAY_MS);
    await letIn(world, eve, dot);
    await eve.says('Hello, too');
    expect(dot.reads()).toEqual(['Eve: Hello, too']);
    expect(eve.here().isRemoved(mallory.pubkey)).toBe(true);
  },
);
