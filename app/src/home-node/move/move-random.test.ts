import { expect, test } from 'vitest';
import { seededRandom } from '../../../../testing/moody-relay.ts';
import { roomOnRelay } from '../people-on-node-fixture.ts';

const [BEN, CEM] = [3, 4];
const STEPS = 10;

test.each([1, 2, 3, 4])(
  'whatever happens around a move, everybody ends up together and nothing is lost (%i)',
  async (seed) => {
    const random = seededRandom(seed);
    const { clock, mood, ann, join } = await roomOnRelay();
    const others = [await join(BEN), await join(CEM)];
    const everybody = [ann, ...others];
    const said: string[] = [];
    const pick = <T>(from: readonly T[]) => from[Math.floor(random() * from.length)] as T;
    const isThere = (who: (typeof everybody)[number]) => who.phase()?.at === 'joined';

    const steps = {
      async says() {
        const who = pick(everybody.filter(isThere));
        const text = `Word ${said.length}`;
        // the outbox would send it later, which has tests of its own
        if (who && !mood.answer) await who.says(text).then(() => said.push(text));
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
        await ann.movesRoom();
      },
    };
    for (let step = 0; step < STEPS; step++) {
      await pick(Object.values(steps))();
      await clock.pass(random() * 20_000);
    }

    delete mood.answer;
    for (const each of others) each.isOnCall(false);
    await clock.pass(60_000);
    await ann.movesRoom();
    for (const each of others) if (!isThere(each)) await each.comesBack();
    await clock.pass(300_000);
    for (const each of everybody) await each.settles();
    expect(everybody.map((each) => [each.isOnNode(), each.texts().toSorted()])).toEqual(
      everybody.map(() => [true, said.toSorted()]),
    );
  },
);
