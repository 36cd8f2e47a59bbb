import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import * as Y from 'yjs';
import { seededRandom } from '../../../testing/moody-relay.ts';
import { seeds } from '../../../testing/seeds.ts';
import { KINDS } from '../../room/kinds.ts';
import { authoritySk, createWorld } from '../../session/session-fixture.ts';
import { createWriter } from './room-log-fixture.ts';

vi.mock('../../crypto/nostr-keys.ts', () => import('../../../testing/quick-crypto.ts'));
vi.mock('../../crypto/nip44.ts', () => import('../../../testing/quick-crypto.ts'));

const SEEDS = seeds(process.env.ROOM_BOARD_FIRST_RUN, 25);
const STEPS = 50;

// the library says when it leaves an id to another member
beforeEach(() => void vi.spyOn(console, 'log').mockImplementation(() => {}));
afterEach(() => void vi.restoreAllMocks());

test.each(SEEDS)(
  'whatever one member’s own program sends, the others have one board in the end, and their devices fall silent (%i)',
  async (seed) => {
    const random = seededRandom(seed);
    const world = createWorld();
    const { clock, relay } = world;
    const invite = (name: string, room = {}) => createWriter(world, name, { room, device: { random } });
    const [ann, mallory] = [invite('Ann', { authoritySk }), invite('Mallory')];
    const people = [ann, invite('Ben'), invite('Clara')];
    const written: string[] = [];
    const arrives = async (person: typeof ann) => {
      if (person.isHere) return;
      await person.comes();
      await person.looks();
    };
    const pick = <Item>(list: readonly Item[]) => list[Math.floor(random() * list.length)] as Item;

    /** Her own program writes under any id, other words in place of those that are there, and removes what it likes. */
    function forge(): Uint8Array {
      const board = new Y.Doc();
      Y.applyUpdate(board, mallory.log().state());
      const [client, clock] = pick([...Y.decodeStateVector(Y.encodeStateVector(board))]);
      const dice = random();
      if (dice < 0.4) {
        const text = Buffer.from(Y.encodeStateAsUpdate(board)).toString('latin1').replaceAll('Card', 'Carp');
        return Buffer.from(text, 'latin1');
      }
      if (dice < 0.6) {
        board.getMap('columns').clear();
        board.getMap('records').clear();
        return Y.encodeStateAsUpdate(board);
      }
      const forged = Object.assign(new Y.Doc(), { clientID: client });
      const ahead = Math.floor(random() * 40);
      for (let made = 0; made < clock + ahead + 20; made++) forged.getMap('meta').set(`x${made % 7}`, made);
      return Y.encodeStateAsUpdate(forged, Y.encodeStateVector(new Map([[client, clock + ahead]])));
    }

    for (const person of [...people, mallory]) await arrives(person);
    for (let step = 0; step < STEPS; step++) {
      const person = pick(people);
      const dice = random();
      if (dice < 0.15 && person.isHere && written.length > 0) {
        await person.describes(pick(written), `${person.name} ${step}`);
      } else if (dice < 0.5 && person.isHere) {
        written.push(`Card ${step}`);
        await person.writes(`Card ${step}`);
      } else if (dice < 0.6) await person.ends();
      else if (dice < 0.75) await arrives(person);
      else if (dice < 0.95) await mallory.forges(forge(), random() < 0.5 ? 'snapshot' : 'update');
      else await clock.sleep(86_400_000 * random());
      await clock.pass(random() * 8000);
    }
    await mallory.ends();
    for (const person of people) await arrives(person);
    await clock.pass(240_000);
    const late = invite('Dora');
    await arrives(late);
    await clock.pass(60_000);
    for (const person of [...people, late]) {
      expect([person.name, person.cards()]).toEqual([person.name, written.toSorted()]);
      expect([person.name, person.details().toSorted()]).toEqual([person.name, late.details().toSorted()]);
    }
    const sent = relay.events.length;
    await clock.pass(600_000);
    expect(relay.events.slice(sent).filter(({ kind }) => kind === KINDS.CHAT)).toEqual([]);
    for (const person of [...people, late]) await person.ends();
  },
);
