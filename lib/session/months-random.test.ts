import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createMemoryArchive } from '../../testing/memory-archive.ts';
import { seededRandom } from '../../testing/moody-relay.ts';
import { seedKeys } from '../../testing/seeded-keys.ts';
import { seeds } from '../../testing/seeds.ts';
import type { EventSigner } from '../nostr/event.ts';
import { generateDeviceKeys, localIdentity } from '../room/credentials/local-identity.ts';
import { KINDS } from '../room/kinds.ts';
import { answerAll, createIntruder, firstKeys } from './intruder-fixture.ts';
import { createPerson, type Person } from './person-fixture.ts';
import { authoritySk, createWorld } from './session-fixture.ts';

vi.mock('../crypto/nostr-keys.ts', () => import('../../testing/quick-crypto.ts'));
vi.mock('../crypto/nip44.ts', () => import('../../testing/quick-crypto.ts'));

const SEEDS = seeds(process.env.MONTHS_FIRST_RUN, 12);
const STEPS = 25;
const DAY_MS = 86_400_000;
const MOST_FRIENDS = 9;

type Friend = { readonly name: string; readonly identity: EventSigner; readonly computers: Person[] };

// devices warn when no other one was there to answer
beforeEach(() => void vi.spyOn(console, 'warn').mockImplementation(() => {}));
afterEach(() => void vi.restoreAllMocks());

test.each(SEEDS)(
  'however long ago the room’s key was changed, any one member can give it to all who belong, and no one else gets it (%i)',
  async (seed) => {
    const random = seededRandom(seed);
    seedKeys(seededRandom(-1 - seed));
    const pick = <Item>(items: readonly Item[]) => items[Math.floor(random() * items.length)] as Item;
    const world = createWorld();
    const { clock } = world;
    /** A change of the key is too long for the sealed part of a message. */
    const isLarge = seed % 2 === 1;
    const isForgetful = seed % 3 === 0;
    const friends: Friend[] = [];
    const removed: Friend[] = [];
    /** The room's present key. */
    let stream = '';

    function meets(name: string): Friend {
      const friend = { name, identity: localIdentity(generateDeviceKeys().secretKey), computers: [] };
      friends.push(friend);
      return friend;
    }
    function buysComputer({ name, identity, computers }: Friend): Person {
      const computer = createPerson(world, `${name} ${computers.length}`, {
        room: name === 'Ann' ? { authoritySk } : {},
        device: { archive: createMemoryArchive(), random },
        person: { identity },
        on: {
          unknownAsking({ participant }) {
            const isFriend = friends.some((each) => each.identity.pubkey === participant);
            if (isFriend && computer.isHere) computer.here().letIn(participant);
          },
        },
      });
      computers.push(computer);
      return computer;
    }

    const everybody = () => friends.flatMap(({ computers }) => computers);
    const present = () => everybody().filter(({ isHere }) => isHere);
    const hasKey = (each: Person) => each.isHere && !each.here().isBehind && each.here().chat.stream === stream;

    async function getsKey(each: Person, within: number): Promise<void> {
      for (let waited = 0; waited < within && !hasKey(each); waited += 5) await clock.pass(5000);
      expect([each.name, hasKey(each)]).toEqual([each.name, true]);
    }

    /** Without knowing of each other's change, when there are several. */
    async function change(keepers: readonly Person[], gone = generateDeviceKeys().pubkey): Promise<void> {
      for (const each of keepers) await each.comes();
      await clock.pass(10_000);
      const changes = keepers.map((each) => each.here().rekey({ removed: [gone] }));
      await clock.pass(60_000);
      for (const each of changes) await each;
      stream = keepers[0]?.here().chat.stream ?? '';
    }

    const ann = meets('Ann');
    for (const name of ['Ben', 'Cem', 'Dot', 'Eve']) meets(name);
    for (const friend of friends) await buysComputer(friend).comes();
    for (let other = 0; isLarge && other < 450; other++) {
      ann.computers[0]?.here().letIn(other.toString(16).padStart(64, '0'));
    }
    const mallorysKeys = firstKeys();
    const mallory = await createIntruder(world, mallorysKeys);
    await mallory.appears();
    await change(ann.computers, mallory.pubkey);

    const steps = [
      async () => {
        for (const each of present()) if (random() < 0.8) await each.goes();
        await clock.sleep((5 + random() * 70) * DAY_MS);
        await clock.pass(60_000);
      },
      () => change([pick(ann.computers)]),
      () => change([...new Set([pick(ann.computers), pick(ann.computers)])]),
      async () => {
        const friend = pick(friends.slice(1));
        if (friends.length < 4) return;
        friends.splice(friends.indexOf(friend), 1);
        removed.push(friend);
        for (const { kept } of friend.computers) if (kept) answerAll(world, kept);
        await change([pick(ann.computers)], friend.identity.pubkey);
      },
      meetsOneOther,
      meetsOneOther,
      meetsOneOther,
      meetsOneOther,
    ];
    /** One of the two members has the key, and the other one needs it. */
    async function meetsOneOther(): Promise<void> {
      const able = present().filter(hasKey);
      const members = able.filter((each) => !ann.computers.includes(each));
      const giver = pick(members.length > 0 ? members : able);
      if (!giver) return;
      for (const each of present()) if (each !== giver) await each.goes();
      const lost = isForgetful ? world.relay.events.filter(({ kind }) => kind === KINDS.ROOM_REKEY) : [];
      for (const { id } of lost) world.relay.lose(id);
      // a device may have asked for newer keys today
      if (isForgetful) await clock.sleep(DAY_MS);
      const isNew = random() < 0.3 && friends.length < MOST_FRIENDS;
      const friend = isNew ? meets(`Guest ${friends.length + removed.length}`) : pick(friends);
      const isNewComputer = isNew || random() < 0.3;
      const taker = isNewComputer ? buysComputer(friend) : pick(friend.computers);
      await taker.comes();
      await getsKey(taker, 120);
      // members give relays back what these have lost
      for (const rekey of lost) await world.relay.connect().publish(rekey);
      // the old one is lost
      if (isNewComputer && friend.computers.length > 2) await friend.computers.shift()?.goes();
    }
    for (let step = 0; step < STEPS; step++) await pick(steps)();

    // the keeper's new computer needs no other
    for (const each of present()) await each.goes();
    const newest = buysComputer(ann);
    await newest.comes();
    await getsKey(newest, 5);

    const strangers = removed.map(({ name }) => createPerson(world, `${name} under another name`));
    const outside = [...strangers, ...removed.flatMap(({ computers }) => computers)];
    for (const each of [...everybody(), ...outside]) await each.comes();
    void (await createIntruder(world, mallorysKeys)).asks();
    await clock.pass(60_000);
    expect(mallorysKeys.map(({ id }) => id)).not.toContain(stream);
    for (const each of everybody()) await getsKey(each, 60);
    await newest.says('Among friends');
    await clock.pass(5000);
    const hears = (each: Person) => each.reads().some((text) => text.endsWith('Among friends'));
    expect(everybody().filter((each) => !hears(each))).toEqual([]);
    expect(outside.filter(hears)).toEqual([]);
    for (const each of [...everybody(), ...outside]) await each.goes();
  },
);
