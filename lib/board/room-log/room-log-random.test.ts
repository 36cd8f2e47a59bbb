import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type BadLine, createBadLine } from '../../../testing/bad-line.ts';
import { seededRandom } from '../../../testing/moody-relay.ts';
import { seeds } from '../../../testing/seeds.ts';
import { KINDS } from '../../room/kinds.ts';
import { authoritySk, createWorld } from '../../session/session-fixture.ts';
import { createWriter } from './room-log-fixture.ts';

vi.mock('../../crypto/nostr-keys.ts', () => import('../../../testing/quick-crypto.ts'));
vi.mock('../../crypto/nip44.ts', () => import('../../../testing/quick-crypto.ts'));

const SEEDS = seeds(process.env.ROOM_BOARD_FIRST_RUN, 25);
const STEPS = 60;

// warnings about answers that the line lost
beforeEach(() => void vi.spyOn(console, 'warn').mockImplementation(() => {}));
afterEach(() => void vi.restoreAllMocks());

test.each(SEEDS)(
  'whatever relays and people do, everybody has one board in the end, with all that was written (%i)',
  async (seed) => {
    const random = seededRandom(seed);
    const world = createWorld();
    const { clock } = world;
    function invite(name: string, room = {}) {
      const line: BadLine = createBadLine(world.relay.connect(), clock, random);
      return Object.assign(createWriter(world, name, { room, device: { random, transport: line } }), { line });
    }
    const forgetBoard = () => {
      for (const { id, kind } of [...world.relay.events]) if (kind === KINDS.CHAT) world.relay.lose(id);
    };
    const ann = invite('Ann', { authoritySk });
    const people = [ann, invite('Ben'), invite('Clara')];
    const written: string[] = [];
    const arrives = async (person: (typeof people)[number]) => {
      if (person.isHere) return;
      await person.comes();
      await person.looks();
    };
    for (const person of people) await arrives(person);
    for (const person of people) ann.here().letIn(person.pubkey);

    for (let step = 0; step < STEPS; step++) {
      const person = people[Math.floor(random() * people.length)] as typeof ann;
      const dice = random();
      if (dice < 0.5 && person.isHere) {
        written.push(`Card ${step}`);
        await person.writes(`Card ${step}`);
      } else if (dice < 0.6) await person.ends();
      else if (dice < 0.75) await arrives(person);
      else if (dice < 0.82) person.line.cut();
      else if (dice < 0.92) person.line.mend();
      else if (dice < 0.96 && ann.isHere)
        void ann
          .here()
          .rekey({ scheduled: true })
          .catch(() => {});
      else if (dice < 0.98) forgetBoard();
      else await clock.sleep(86_400_000 * random());
      await clock.pass(random() * 8000);
    }

    for (const person of people) {
      person.line.mend();
      // relays may have lost the board since
      await person.ends();
      await arrives(person);
    }
    await clock.pass(240_000);
    // she only finds what relays have
    const late = invite('Dora');
    ann.here().letIn(late.pubkey);
    for (const person of people) await person.ends();
    await ann.comes();
    await arrives(late);
    await clock.pass(60_000);
    expect(late.cards()).toEqual(written.toSorted());
    await ann.looks();
    for (const person of people) await arrives(person);
    await clock.pass(30_000);
    for (const person of people) expect(person.cards()).toEqual(written.toSorted());
    for (const person of [...people, late]) await person.ends();
  },
);
