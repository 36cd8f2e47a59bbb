import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { DAY } from '../../../../lib/home-node/home-node-fixture.ts';
import { seededRandom } from '../../../../testing/moody-relay.ts';
import { seeds } from '../../../../testing/seeds.ts';
import { saveRoomOwnerRecord } from '../../records/room-owner.ts';
import { ownerOf, roomOnRelay } from '../people-on-node-fixture.ts';

const [ANN, BEN, CEM, DAN] = [2, 3, 4, 5];
const STEPS = 10;
const RUNS = seeds(process.env.MOVE_FIRST_RUN ?? '1', 4);

beforeEach(() => void vi.spyOn(console, 'warn').mockReturnValue());
afterEach(() => void vi.restoreAllMocks());

/** What did not leave this device, since the node knew nobody any more, is no fault. */
const orPaused = (work: Promise<void>) =>
  work.catch((error) => {
    if (!error.wasPaused) throw error;
  });

test.each(RUNS)('whatever happens around a move, all members meet again and nothing is lost (%i)', async (seed) => {
  const random = seededRandom(seed);
  const { clock, mood, relay, forgetsRooms, ann, join } = await roomOnRelay();
  const second = await join(ANN);
  const others = [await join(BEN), await join(CEM)];
  const dan = await join(DAN);
  saveRoomOwnerRecord(second.records, ann.room().session.roomId, ann.pubkey, ownerOf(ann));
  await second.turnsOff();
  await second.comesBack();
  const everybody = [ann, second, ...others];
  const said: string[] = [];
  const pick = <T>(from: readonly T[]) => from[Math.floor(random() * from.length)] as T;
  const isThere = (who: (typeof everybody)[number]) => who.phase()?.at === 'joined';

  const steps = {
    async says() {
      const who = pick(everybody.filter(isThere));
      const text = `Word ${said.length}`;
      // the outbox would send it later, which has tests of its own
      if (who && !mood.answer) await orPaused(who.says(text).then(() => void said.push(text)));
    },
    async goesOrComes() {
      const who = pick(others);
      await (isThere(who) ? who.turnsOff() : who.comesBack());
    },
    async calls() {
      pick(others).isOnCall(random() < 0.5);
    },
    async node() {
      if (mood.answer) delete mood.answer;
      else mood.answer = () => new Response('', { status: 502 });
    },
    async moves() {
      await pick([ann, second].filter(isThere))?.movesRoom();
    },
    async forgets() {
      forgetsRooms();
      relay.cut();
    },
    async removes() {
      if (isThere(ann) && !mood.answer) await orPaused(ann.removes(dan.pubkey));
    },
  };
  for (let step = 0; step < STEPS; step++) {
    await pick(Object.values(steps))();
    await clock.pass(random() * 20_000);
  }

  delete mood.answer;
  for (const each of others) each.isOnCall(false);
  // once a day the node is told again what it may have forgotten
  await clock.sleep(DAY * 1000);
  await clock.pass(120_000);
  await ann.movesRoom();
  for (const each of others) if (!isThere(each)) await each.comesBack();
  await clock.pass(300_000);
  for (const each of everybody) await each.settles();
  expect(everybody.map((each) => [each.isOnNode(), each.texts().toSorted()])).toEqual(
    everybody.map(() => [true, said.toSorted()]),
  );
});
