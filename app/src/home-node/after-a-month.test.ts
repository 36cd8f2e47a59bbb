import { expect, test } from 'vitest';
import { DAY } from '../../../lib/home-node/home-node-fixture.ts';
import { expectWarning } from '../../../testing/expect-warning.ts';
import { roomOnRelay, worldWithNode } from './people-on-node-fixture.ts';

const [ANN, BEN] = [2, 3];

/** Ann keeps a room on her node, and has let Ben in. */
async function roomMadeThere() {
  const world = await worldWithNode();
  const [ann, ben] = [await world.computer(ANN), await world.computer(BEN)];
  await ben.asks(await ann.makesRoom('Choir'));
  await ann.answers('letIn');
  return { ...world, ann, ben };
}

async function roomMovedThere() {
  const world = await roomOnRelay();
  const ben = await world.join(BEN);
  await world.ann.movesRoom();
  await ben.settles();
  return { ...world, ben };
}

type World = Awaited<ReturnType<typeof roomMadeThere | typeof roomMovedThere>>;

async function allAreAway({ clock, ann, ben }: World, days: number): Promise<void> {
  await ann.turnsOff();
  await ben.turnsOff();
  for (let day = 0; day < days; day++) await clock.sleep(DAY * 1000);
}

async function comesBackAsMember({ passUntil, ann, ben }: World): Promise<void> {
  await ben.comesBack();
  if (ben.phase()?.at === 'asking') await ben.asks(ben.stage.shown?.link ?? '');
  await passUntil(expect.poll(ben.phase).toEqual({ at: 'joined' }));
  expect([ann.waiting, ann.knocks.cards]).toEqual([[], []]);
}

test.each([
  ['was made there', roomMadeThere],
  ['moved there', roomMovedThere],
])(
  'a keeper comes back after a month into a room that %s, and so does a member, without a question',
  async (_what, begin) => {
    const world = await begin();
    const { ann } = world;
    for (const days of [31, 70]) {
      await allAreAway(world, days);
      await ann.comesBack();
      expect(ann.phase()).toEqual({ at: 'joined' });
      await comesBackAsMember(world);
    }
  },
);

test('members need not wait until the keeper, who was away for a month, opens the room', async () => {
  expectWarning('A home node does not say that this device may be in a room');
  const world = await roomMadeThere();
  const { clock, mood, ann } = world;
  await allAreAway(world, 35);
  mood.answer = () => new Response('', { status: 502 });
  await ann.looksAway();
  delete mood.answer;
  await clock.pass(60_000);
  await comesBackAsMember(world);
});

test('a member who has the room open hears again of it, without a question, soon after the keeper is back', async () => {
  expectWarning('A home node does not say that this device may be in a room');
  const world = await roomMadeThere();
  const { clock, ann, ben } = world;
  await ann.turnsOff();
  for (let day = 0; day < 35; day++) await clock.sleep(DAY * 1000);
  await clock.pass(10_000);
  await ann.comesBack();
  await clock.pass(180_000);
  await ann.says('Back from the mountains');
  expect(ben.texts()).toEqual(['Back from the mountains']);
});
