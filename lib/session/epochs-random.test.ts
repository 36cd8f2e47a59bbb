import { afterEach, expect, test, vi } from 'vitest';
import { type BadLine, createBadLine } from '../../testing/bad-line.ts';
import { createFakeClock } from '../../testing/fake-clock.ts';
import { createMemoryRelay } from '../../testing/memory-relay.ts';
import { seededRandom } from '../../testing/moody-relay.ts';
import { createPerson, type Person } from './person-fixture.ts';
import { authoritySk } from './session-fixture.ts';

/** Many more by hand: ROOM_RUNS=200 */
const RUNS = Number(process.env.ROOM_RUNS ?? 3);
const PEOPLE = 10;
const STEPS = 40;

type Guest = Person & { readonly line: BadLine };

afterEach(() => vi.restoreAllMocks());

/** Keys as well: which of two rekeys counts may depend on their ids. */
const seedKeys = (random: () => number) =>
  vi.spyOn(crypto, 'getRandomValues').mockImplementation((bytes) => {
    if (bytes instanceof Uint8Array) for (let at = 0; at < bytes.length; at++) bytes[at] = random() * 256;
    return bytes;
  });

const settle = () => new Promise<void>((resolve) => setImmediate(resolve));

async function succeeds(work: Promise<unknown>): Promise<boolean> {
  try {
    await work;
    return true;
  } catch {
    return false;
  }
}

test.each(Array.from({ length: RUNS }, (_, seed) => seed))(
  'whatever happens on the way, those who belong end up together, and nobody else listens (%i)',
  async (seed) => {
    const random = seededRandom(seed);
    seedKeys(seededRandom(-1 - seed));
    vi.spyOn(console, 'warn').mockImplementation(() => {}); // of answers that the line lost
    const world = { clock: createFakeClock(undefined, settle), relay: createMemoryRelay() };
    const { clock } = world;
    const isSharedByTwo = seed % 2 === 1;

    function invite(name: string, isKeeper = false): Guest {
      const line = createBadLine(world.relay.connect(), clock, random);
      const person = createPerson(world, name, {
        room: isKeeper ? { authoritySk } : {},
        device: { random, transport: line },
        on: {
          // the keeper may never have seen somebody who belongs, and people know each other
          unknownAsking({ participant }) {
            const isFriend = people.some((each) => each.pubkey === participant && !removed.has(each));
            if (isFriend && person.isHere) person.here().letIn(participant);
          },
        },
      });
      return Object.assign(person, { line });
    }
    const removed = new Set<Guest>();
    const people = Array.from({ length: PEOPLE }, (_, index) =>
      invite(`${index}`, index === 0 || (isSharedByTwo && index === 1)),
    );
    const [keeper, second] = people as [Guest, Guest];

    /** As people do it: again, until it works. */
    async function remove(person: Guest): Promise<void> {
      removed.add(person);
      await keeper.comes();
      while (!(await succeeds(keeper.here().rekey({ removed: [person.pubkey] })))) {
        keeper.line.mend();
        await clock.pass(3000);
      }
      await succeeds(keeper.says(`secret of those who are left after ${removed.size}`));
    }

    function rotate(): void {
      for (const each of [keeper, second]) if (each.isHere) void succeeds(each.here().rekey({ scheduled: true }));
    }

    for (const person of people) await person.comes();
    for (let step = 0; step < STEPS; step++) {
      const person = people[Math.floor(random() * PEOPLE)] as Guest;
      const dice = random();
      if (dice < 0.4) {
        if (person.isHere) void succeeds(person.here().chat.send(`word ${step}`));
      } else if (dice < 0.5) await person.goes();
      else if (dice < 0.65) await person.comes();
      else if (dice < 0.75) person.line.cut();
      else if (dice < 0.85) person.line.mend();
      else if (dice < 0.93) rotate();
      else if (person !== keeper && person !== second && removed.size < 4) await remove(person);
      await clock.pass(random() * 8000);
    }

    const belonging = people.filter((person) => !removed.has(person));
    const strangers = [...removed].map((person) => invite(`${person.name} under another name`));
    for (const person of [...people, ...strangers]) {
      person.line.mend();
      await person.comes();
    }
    await clock.pass(120_000);
    expect(new Set(belonging.map((person) => person.here().chat.stream)).size).toBe(1);
    for (const person of belonging) await succeeds(person.says('last secret'));
    await clock.pass(5000);

    // what was said under a key that did not count in the end reaches only those who were there
    const isShared = (text: string) => !isSharedByTwo || text.endsWith('last secret');
    const ofMembers = (text: string) => belonging.some(({ name }) => text.startsWith(`${name}: `));
    const heard = belonging.map((person) => person.reads().filter(ofMembers).filter(isShared));
    for (const texts of heard) expect(texts).toEqual(heard[0]);
    for (const { name } of belonging) expect(heard[0]).toContain(`${name}: last secret`);
    for (const [index, person] of [...removed].entries()) {
      const secrets = person.reads().filter((text) => text.includes('secret'));
      const earlier = Array.from({ length: index }, (_, before) => `left after ${before + 1}`);
      expect(secrets.filter((text) => !earlier.some((end) => text.endsWith(end)))).toEqual([]);
    }
    for (const person of strangers) expect(person.reads().filter((text) => text.includes('secret'))).toEqual([]);
    for (const person of [...people, ...strangers]) await person.goes();
  },
  300_000,
);
