import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createBadLine } from '../../testing/bad-line.ts';
import { createFakeClock, settleQuickly } from '../../testing/fake-clock.ts';
import { createMemoryArchive } from '../../testing/memory-archive.ts';
import { createMemoryRelay } from '../../testing/memory-relay.ts';
import { seededRandom } from '../../testing/moody-relay.ts';
import { seedKeys } from '../../testing/seeded-keys.ts';
import { seeds } from '../../testing/seeds.ts';
import type { ChatMessage } from '../chat/message.ts';
import { createPerson } from './person-fixture.ts';
import { authoritySk } from './session-fixture.ts';

vi.mock('../crypto/nostr-keys.ts', () => import('../../testing/quick-crypto.ts'));
vi.mock('../crypto/nip44.ts', () => import('../../testing/quick-crypto.ts'));

const DAY_MS = 86_400_000;
const STEPS = 40;

beforeEach(() => void vi.spyOn(console, 'warn').mockImplementation(() => {}));
afterEach(() => void vi.restoreAllMocks());

test.each(seeds('0', 20))(
  'whatever becomes of a room’s keys, each device finds all that it has ever shown (%i)',
  async (seed) => {
    const random = seededRandom(seed);
    seedKeys(seededRandom(-1 - seed));
    const world = { clock: createFakeClock(undefined, settleQuickly), relay: createMemoryRelay() };
    const { clock } = world;
    const people = ['Laptop', 'Phone', 'Ben', 'Cem'].map((name, index) => {
      const line = createBadLine(world.relay.connect(), clock, random);
      let ahead = 0;
      const device = {
        random,
        archive: createMemoryArchive(),
        transport: line,
        clock: { ...clock, nowMs: () => clock.nowMs() + ahead },
      };
      const person = createPerson(world, name, { room: index < 2 ? { authoritySk } : {}, device });
      const shown = new Map<string, string>();
      const note = (messages: readonly ChatMessage[]) => {
        for (const { id, text } of messages) shown.set(id, text);
      };
      return {
        person,
        line,
        shown,
        leaps(by: number) {
          ahead = by;
        },
        /** What a device dates ahead is shown when its time comes. */
        speaks(text: string) {
          if (person.isHere && ahead === 0)
            void person
              .here()
              .chat.send(text)
              .catch(() => {});
        },
        async comes() {
          if (person.isHere) return;
          await person.comes().catch(() => {});
          if (!person.isHere) return;
          person.here().chat.onChange(note);
          note(person.here().chat.messages());
        },
        see: () => person.isHere && note(person.here().chat.messages()),
      };
    });
    const [laptop, phone] = people as [(typeof people)[number], (typeof people)[number]];
    async function changesKey({ person }: typeof laptop, times = 1): Promise<void> {
      for (let left = times; left > 0 && person.isHere; left--) {
        void person
          .here()
          .rekey({ removed: [] })
          .catch(() => {});
        await clock.pass(2000);
      }
    }

    for (const each of people) await each.comes();
    for (let step = 0; step < STEPS; step++) {
      const each = people[Math.floor(random() * people.length)] as typeof laptop;
      const dice = random();
      if (dice < 0.35) {
        each.speaks(`word ${step}`);
      } else if (dice < 0.45) await each.person.goes();
      else if (dice < 0.6) await each.comes();
      else if (dice < 0.65) each.line.cut();
      else if (dice < 0.72) each.line.mend();
      else if (dice < 0.8) await changesKey(random() < 0.5 ? laptop : phone);
      else if (dice < 0.84) await Promise.all([changesKey(laptop), changesKey(phone)]);
      else if (dice < 0.88) await changesKey(laptop, Math.floor(random() * 40));
      else if (dice < 0.92 && each !== laptop && each !== phone) {
        await each.person.goes();
        each.leaps(random() < 0.5 ? 0 : random() * 400 * DAY_MS);
      } else {
        for (const one of people) if (random() < 0.7) await one.person.goes();
        await clock.sleep(random() * 200 * DAY_MS);
      }
      await clock.pass(random() * 20_000);
      for (const one of people) one.see();
    }

    for (const each of people) {
      each.line.mend();
      await each.person.goes();
      each.leaps(0);
    }
    for (const each of people) await each.comes();
    await clock.pass(200_000);
    for (const each of people) each.see();
    for (const { person, shown } of people) {
      const { chat } = person.here();
      for (let empty = 0; empty < 2; ) {
        const page = chat.loadOlder();
        await clock.pass(30_000);
        empty = (await page) > 0 ? 0 : empty + 1;
      }
      const read = new Set(chat.messages().map(({ id }) => id));
      const missing = [...shown].flatMap(([id, text]) => (read.has(id) ? [] : text));
      expect(missing, person.name).toEqual([]);
    }
    for (const { person } of people) await person.goes();
  },
);
