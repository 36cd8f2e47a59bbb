import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createBadLine } from '../../testing/bad-line.ts';
import { createFakeClock, settleQuickly } from '../../testing/fake-clock.ts';
import { createMemoryArchive } from '../../testing/memory-archive.ts';
import { createMemoryRelay } from '../../testing/memory-relay.ts';
import { seededRandom } from '../../testing/moody-relay.ts';
import { seedKeys } from '../../testing/seeded-keys.ts';
import { seeds } from '../../testing/seeds.ts';
import { buildConversation } from '../chat/conversation-view.ts';
import { CORRECTED_LATER } from '../chat/message.ts';
import { generateDeviceKeys, localIdentity } from '../room/credentials/local-identity.ts';
import { createPerson } from './person-fixture.ts';
import { authoritySk } from './session-fixture.ts';

vi.mock('../crypto/nostr-keys.ts', () => import('../../testing/quick-crypto.ts'));
vi.mock('../crypto/nip44.ts', () => import('../../testing/quick-crypto.ts'));

const DAY_MS = 86_400_000;
const STEPS = 40;

beforeEach(() => void vi.spyOn(console, 'warn').mockImplementation(() => {}));
afterEach(() => void vi.restoreAllMocks());

test.each(seeds('0', 20))(
  'no newcomer reads words that their writer has taken back, whatever became of the room’s keys (%i)',
  async (seed) => {
    const random = seededRandom(seed);
    seedKeys(seededRandom(-1 - seed));
    const world = { clock: createFakeClock(undefined, settleQuickly), relay: createMemoryRelay() };
    const { clock } = world;
    const pick = <T>(from: readonly T[]): T => from[Math.floor(random() * from.length)] as T;
    const ben = localIdentity(generateDeviceKeys().secretKey);

    function createDevice(name: string, changes: Parameters<typeof createPerson>[2] = {}) {
      const line = createBadLine(world.relay.connect(), clock, random);
      const device = { random, archive: createMemoryArchive(), transport: line };
      const person = createPerson(world, name, { device, ...changes });
      const entries = () => buildConversation(person.here().chat.messages()).byKey;
      return {
        person,
        line,
        entries,
        async looksBack(pages = Number.POSITIVE_INFINITY) {
          for (let page = 0, empty = 0; page < pages && empty < 2; page++) {
            const older = person.here().chat.loadOlder();
            await clock.pass(30_000);
            empty = (await older) > 0 ? 0 : empty + 1;
          }
        },
      };
    }
    type Device = ReturnType<typeof createDevice>;
    const ann = createDevice('Ann', { room: { authoritySk } });
    const bens = ['Ben', 'Ben'].map((name) => createDevice(name, { person: { identity: ben } }));
    const devices = [ann, ...bens, createDevice('Cem')];
    const takenBack = new Set<string>();
    /** The ids of the messages that their writers wanted to retract. */
    const retractions = new Set<string>();

    async function comesAnew({ person, line }: Device): Promise<void> {
      await person.goes();
      line.mend();
      await person.comes().catch(() => {});
    }

    async function takesBack({ person, entries, looksBack }: Device, text: string): Promise<void> {
      await looksBack(Math.floor(random() * 4));
      const { chat, participant } = person.here();
      const own = [...entries().values()].filter(
        (entry) => !entry.retracted && entry.original.participant === participant,
      );
      const entry = own.length > 0 ? pick(own) : null;
      if (!entry || entry.original.replaces) return;
      const { id } = entry.original;
      const isCorrected = random() < 0.5;
      if (!isCorrected) retractions.add(id);
      try {
        await chat.send(text, isCorrected ? { replaces: id } : { retracts: id });
        for (const version of [entry.original, ...entry.edits]) takenBack.add(version.text);
      } catch {
        // the line was bad, and the person does not try again
      }
      await clock.pass(60_000);
    }

    for (const { person } of devices) await person.comes();
    for (let step = 0; step < STEPS; step++) {
      const device = pick(devices);
      const { person, line } = device;
      const dice = random();
      if (dice < 0.35) {
        const sent = person.isHere && person.here().chat.send(`word ${step}`);
        if (sent) void sent.catch(() => {});
      } else if (dice < 0.55) {
        await comesAnew(device);
        if (person.isHere) await takesBack(device, `correction ${step}`);
      } else if (dice < 0.65) await person.goes();
      else if (dice < 0.72) line.cut();
      else if (dice < 0.8) line.mend();
      else if (dice < 0.92) {
        const changed = ann.person.isHere && ann.person.here().rekey({ removed: [] });
        if (changed) void changed.catch(() => {});
      } else {
        for (const each of devices) if (random() < 0.7) await each.person.goes();
        await clock.sleep(random() * 100 * DAY_MS);
      }
      await clock.pass(random() * 20_000);
      for (const each of devices) if (random() < 0.3) await each.person.comes().catch(() => {});
    }
    for (const device of devices) await comesAnew(device);
    await clock.pass(300_000);
    const newcomer = createDevice('Dan');
    await newcomer.person.comes();
    await clock.pass(60_000);
    await newcomer.looksBack();
    takenBack.delete(CORRECTED_LATER);
    const read = [...newcomer.entries().values()].flatMap(({ retracted, shown }) => (retracted ? [] : shown.text));
    expect(read.filter((text) => takenBack.has(text))).toEqual([]);
    for (const member of devices) {
      await member.looksBack();
      for (const { original, shown, edits, retracted } of member.entries().values()) {
        // a member who has the words themselves reads them
        if (retracted) expect(retractions).toContain(original.replaces ?? original.id);
        if (edits.some(({ text }) => text !== CORRECTED_LATER)) expect(shown.text).not.toBe(CORRECTED_LATER);
      }
    }
    for (const { person } of [...devices, newcomer]) await person.goes();
  },
);
