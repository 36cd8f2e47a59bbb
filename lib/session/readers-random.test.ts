import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createFakeClock, settleQuickly } from '../../testing/fake-clock.ts';
import { createMemoryRelay } from '../../testing/memory-relay.ts';
import { seededRandom } from '../../testing/moody-relay.ts';
import { seeds } from '../../testing/seeds.ts';
import { nowSeconds } from '../flow/clock.ts';
import { createIntruder, firstKeys } from './intruder-fixture.ts';
import { createPerson, type Person } from './person-fixture.ts';
import { authoritySk } from './session-fixture.ts';

vi.mock('../crypto/nostr-keys.ts', () => import('../../testing/quick-crypto.ts'));
vi.mock('../crypto/nip44.ts', () => import('../../testing/quick-crypto.ts'));

const DAYS = 12;
const READERS = 8;
const MALLORY_GOES = 4;
const DAY_MS = 86_400_000;

beforeEach(() => void vi.spyOn(console, 'warn').mockImplementation(() => {}));
afterEach(() => void vi.clearAllMocks().restoreAllMocks());

test.each(seeds(process.env.READERS_FIRST_RUN, 20))(
  'a keeper who starts anew each day forgets no member who only reads, and lets no removed one back (%i)',
  async (seed) => {
    const random = seededRandom(seed);
    const world = { clock: createFakeClock(undefined, settleQuickly), relay: createMemoryRelay() };
    const { clock } = world;
    /** The readers of whom the keeper can know. */
    const known = new Set<Person>();
    /** Those who have confirmed a message while the keeper was away. */
    const confirmed = new Set<Person>();
    /** Those whose programs run, with the room in their lists. */
    const watching = new Set<Person>();
    /** Those who have to be let in. */
    const knocking: Person[] = [];
    const readers = Array.from({ length: READERS }, (_, index) =>
      createPerson(world, `Reader ${index}`, { device: { random } }),
    );
    const keeper = createPerson(world, 'Keeper', {
      room: { authoritySk },
      device: { random },
      on: {
        unknownAsking({ participant }) {
          const reader = readers.find(({ pubkey }) => pubkey === participant);
          if (!reader) return;
          knocking.push(reader);
          keeper.here().letIn(participant);
        },
      },
    });
    const keys = firstKeys();
    const mallory = [await createIntruder(world, keys)];
    let hadKeys = 0;

    /** Reads for a while. Without the keeper, a receipt is all that remains of the visit. */
    async function reads(reader: Person): Promise<void> {
      await reader.comes();
      await clock.pass(30_000 + random() * 60_000);
      // only newcomers have to knock, once the room has left its first key
      if (known.has(reader)) expect(knocking, reader.name).not.toContain(reader);
      knocking.length = 0;
      const { chat, epoch } = reader.here();
      const last = chat.messages().at(-1);
      if (epoch === keeper.epoch && keeper.isHere) known.add(reader);
      else if (epoch === keeper.epoch && last) {
        await chat.receipts.confirm([last.id], nowSeconds(clock), 0);
        confirmed.add(reader);
      }
      await reader.goes();
      watching.delete(reader);
      if (random() < 0.5) return;
      reader.watches();
      watching.add(reader);
    }

    async function remove(pubkey: string): Promise<void> {
      await keeper.here().rekey({ removed: [pubkey] });
      await clock.pass(2000);
      // a list of rooms cannot ask for a key that it does not get
      for (const reader of known) if (watching.has(reader)) expect(reader.epoch, reader.name).toBe(keeper.epoch);
    }

    for (let day = 0; day < DAYS; day++) {
      await keeper.comes();
      keeper.here().chat.receipts.follow(0, () => {});
      await clock.pass(1000);
      for (const reader of confirmed) known.add(reader);
      confirmed.clear();
      const members = new Set(keeper.here().nextMembers());
      for (const reader of known) expect(members, reader.name).toContain(reader.pubkey);

      await keeper.says(`Chapter ${day}`);
      for (const reader of readers) if (random() < 0.3) await reads(reader);
      if (hadKeys === 0) await mallory[0]?.appears();
      else {
        // she returns under another name each day
        const nextName = await createIntruder(world, keys);
        mallory.push(nextName);
        await nextName.appears();
        await nextName.writes('It is me');
        expect(keeper.here().nextMembers()).not.toContain(nextName.pubkey);
      }
      if (day === MALLORY_GOES) {
        mallory[0]?.follows();
        hadKeys = keys.length;
        await remove(mallory[0]?.pubkey ?? '');
      }
      const leaving = readers[Math.floor(random() * readers.length)] as Person;
      if (random() < 0.25 && readers.length > 3) {
        readers.splice(readers.indexOf(leaving), 1);
        known.delete(leaving);
        await remove(leaving.pubkey);
      }
      await keeper.goes();
      for (const reader of readers) if (random() < 0.2) await reads(reader);
      await clock.pass(random() * DAY_MS);
    }
    for (const name of mallory) name.follows();
    expect(keys).toHaveLength(hadKeys);
    for (const reader of known) {
      await reads(reader);
      expect(reader.epoch, reader.name).toBe(keeper.epoch);
    }
    for (const reader of readers) reader.looksAway();
  },
);
