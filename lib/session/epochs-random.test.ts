import { isEphemeralKind } from 'nostr-tools/kinds';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type BadLine, createBadLine } from '../../testing/bad-line.ts';
import { createFakeClock, settleQuickly } from '../../testing/fake-clock.ts';
import { createMemoryArchive, type MemoryArchive } from '../../testing/memory-archive.ts';
import { createMemoryRelay } from '../../testing/memory-relay.ts';
import { seededRandom } from '../../testing/moody-relay.ts';
import { seedKeys } from '../../testing/seeded-keys.ts';
import { seeds } from '../../testing/seeds.ts';
import type { NostrEvent } from '../nostr/event.ts';
import { KINDS } from '../room/kinds.ts';
import { createIntruder, firstKeys, type Intruder } from './intruder-fixture.ts';
import { createPerson, type Person } from './person-fixture.ts';
import { authoritySk, type World } from './session-fixture.ts';

vi.mock('../crypto/nostr-keys.ts', () => import('../../testing/quick-crypto.ts'));
vi.mock('../crypto/nip44.ts', () => import('../../testing/quick-crypto.ts'));

/** For a longer run by hand: ROOM_RUNS=5000 */
const SEEDS = seeds(process.env.ROOM_FIRST_RUN);
const PEOPLE = 10;
const STEPS = 40;
const MALLORY_GOES = 15;
const MOST_TRIES = 100;
const DAY_MS = 86_400_000;
/** With a difference of more than a minute and a half, devices would refuse each other's requests. */
const CLOCKS_APART_MS = 80_000;

type Guest = Person & { readonly line: BadLine; readonly archive: MemoryArchive };

const isRekey = ({ kind }: NostrEvent) => kind === KINDS.ROOM_REKEY;

// warnings about answers that the connection lost
beforeEach(() => void vi.spyOn(console, 'warn').mockImplementation(() => {}));
afterEach(() => void vi.clearAllMocks().restoreAllMocks());

/** She belongs to the room until she is removed. Then she returns under new names, as often as she likes. */
async function createMallory(world: World, random: () => number) {
  const keys = firstKeys();
  const names = [await createIntruder(world, keys)];
  const [{ pubkey }] = names as [Intruder];
  let removedAt = Number.POSITIVE_INFINITY;
  return {
    pubkey,
    keys,
    removed() {
      removedAt = world.clock.nowMs();
    },
    async acts(): Promise<void> {
      for (const name of names) name.follows();
      const since = world.clock.nowMs() - removedAt;
      // no credential is valid for longer than a day
      if (since >= 0 && (since > DAY_MS || random() < 0.3)) names.push(await createIntruder(world, keys));
      const name = names.at(-1) as Intruder;
      if (random() < 0.6) await name.appears();
      else if (random() < 0.5) await name.writes(since > CLOCKS_APART_MS ? 'Still here' : 'Let me in');
      else void name.asks();
    },
  };
}

const withoutWhom = (text: string) => text.split('secret without ')[1]?.split(' ') ?? [];

async function succeeds(work: Promise<unknown>): Promise<boolean> {
  try {
    await work;
    return true;
  } catch {
    return false;
  }
}

test.each(SEEDS)(
  'after any mix of rekeys, removals and failures, the members end up together and no one else can read (%i)',
  async (seed) => {
    const random = seededRandom(seed);
    seedKeys(seededRandom(-1 - seed));
    const world = { clock: createFakeClock(undefined, settleQuickly), relay: createMemoryRelay() };
    const { clock } = world;
    const isSharedByTwo = seed % 2 === 1;
    const isForgetful = seed % 3 === 0;
    const isInList = seed % 4 > 1;
    let isCalm = false;
    /** Relays may lose a rekey on its way to one device. */
    const mayLose = (event: NostrEvent) => isEphemeralKind(event.kind) || (isRekey(event) && !isCalm);
    const forgetRekeys = () => {
      for (const { id } of world.relay.events.filter(isRekey)) world.relay.lose(id);
    };

    function invite(name: string, isKeeper = false): Guest {
      const line = createBadLine(world.relay.connect(), clock, random, mayLose);
      const archive = createMemoryArchive();
      const ahead = random() * CLOCKS_APART_MS;
      const person = createPerson(world, name, {
        room: isKeeper ? { authoritySk } : {},
        device: { random, archive, transport: line, clock: { ...clock, nowMs: () => clock.nowMs() + ahead } },
        on: {
          // the keeper may never have seen a member, but the members know each other
          unknownAsking({ participant }) {
            const isFriend = people.some((each) => each.pubkey === participant && !removed.has(each));
            if (isFriend && person.isHere) person.here().letIn(participant);
          },
        },
      });
      return Object.assign(person, { line, archive });
    }
    const removed = new Set<Guest>();
    const people = Array.from({ length: PEOPLE }, (_, index) =>
      invite(`${index}`, index === 0 || (isSharedByTwo && index === 1)),
    );
    const [keeper, second] = people as [Guest, Guest];
    const mallory = await createMallory(world, random);

    /** People try again until it works. */
    async function remove({ pubkey }: Pick<Guest, 'pubkey'>): Promise<void> {
      const [remover, other] = isSharedByTwo && random() < 0.3 ? [second, keeper] : [keeper, second];
      await remover.comes();
      if (random() < 0.5) rotate(other); // a device that has not heard of the change
      for (let tries = 1; !(await settles(remover.here().rekey({ removed: [pubkey] }))); tries++) {
        expect(tries).toBeLessThan(MOST_TRIES);
        remover.line.mend();
        await clock.pass(3000);
      }
      // another device of the keeper may have removed a person of whom this one cannot know yet
      const known = [...removed].filter((person) => remover.here().isRemoved(person.pubkey));
      void succeeds(remover.here().chat.send(`secret without ${known.map(({ name }) => name).join(' ')}`));
      await clock.pass(1000);
    }

    /** Returns whether the work succeeded. */
    async function settles(work: Promise<unknown>): Promise<boolean> {
      let outcome: boolean | null = null;
      void succeeds(work).then((success) => {
        outcome = success;
      });
      for (await settleQuickly(); outcome === null; ) await clock.pass(250);
      return outcome;
    }

    /** Each device asks the members once a day. Two devices with different keys of one number need the rekeys themselves. */
    async function recover(): Promise<void> {
      if (!isSharedByTwo) return clock.sleep(DAY_MS);
      const rekeys = people.flatMap(({ archive }) =>
        [...archive.kept.values()].map(({ event }) => event).filter(isRekey),
      );
      for (const rekey of rekeys) await world.relay.connect().publish(rekey);
    }

    function rotate(...keepers: readonly Guest[]): void {
      for (const each of keepers) if (each.isHere) void succeeds(each.here().rekey({ scheduled: true }));
    }

    for (const person of people) await person.comes();
    for (let step = 0; step < STEPS; step++) {
      const person = people[Math.floor(random() * PEOPLE)] as Guest;
      const dice = random();
      if (step === MALLORY_GOES) {
        await remove(mallory);
        mallory.removed();
      }
      await mallory.acts();
      if (dice < 0.4) {
        if (person.isHere) void succeeds(person.here().chat.send(`word ${step}`));
      } else if (dice < 0.5) {
        await person.goes();
        if (isInList && (person === keeper || (isSharedByTwo && person === second))) person.watches();
      } else if (dice < 0.65) await person.comes();
      else if (dice < 0.75) person.line.cut();
      else if (dice < 0.85) person.line.mend();
      else if (dice < 0.93) rotate(keeper, second);
      else if (person !== keeper && person !== second && removed.size < 4) {
        removed.add(person);
        await remove(person);
      }
      await clock.pass(random() * 8000);
      if (isForgetful && random() < 0.2) forgetRekeys();
    }

    const belonging = people.filter((person) => !removed.has(person));
    const strangers = [...removed].map((person) => invite(`${person.name} under another name`));
    for (const person of [...people, ...strangers]) {
      person.line.mend();
      await person.comes();
    }
    isCalm = true;
    if (isForgetful) await recover();
    await mallory.acts();
    await clock.pass(120_000);
    await mallory.acts();
    await clock.pass(30_000);
    const streams = belonging.map((person) => person.here().chat.stream);
    expect(new Set(streams).size).toBe(1);
    expect(mallory.keys.map(({ id }) => id)).not.toContain(streams[0]);
    for (const person of belonging) void succeeds(person.here().chat.send('last secret'));
    await clock.pass(5000);

    // a message under a key that lost to a rival reaches only members who were present
    const isShared = (text: string) => !isSharedByTwo || text.endsWith('last secret');
    const ofMembers = (text: string) => belonging.some(({ name }) => text.startsWith(`${name}: `));
    const heard = belonging.map((person) => person.reads().filter(ofMembers).filter(isShared));
    for (const texts of heard) expect(texts).toEqual(heard[0]);
    for (const { name } of belonging) expect(heard[0]).toContain(`${name}: last secret`);
    for (const person of removed) {
      const isKeptFrom = (text: string) => text.endsWith('last secret') || withoutWhom(text).includes(person.name);
      expect(person.reads().filter(isKeptFrom)).toEqual([]);
    }
    for (const person of strangers) expect(person.reads().filter((text) => text.includes('secret'))).toEqual([]);
    // a rekey by a device that did not know of her removal gives her the key again, and only relays can tell when she was
    // removed
    const knowing = isSharedByTwo || isForgetful ? [] : [...belonging, ...strangers];
    for (const person of knowing) expect(person.reads().filter((text) => text.endsWith('Still here'))).toEqual([]);
    for (const person of [...people, ...strangers]) await person.goes();
  },
);
