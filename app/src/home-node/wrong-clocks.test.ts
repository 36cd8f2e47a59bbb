import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { DAY } from '../../../lib/home-node/home-node-fixture.ts';
import { WRONG_CLOCK } from '../../../lib/room/errors.ts';
import { roomOnRelay, secondComputer, worldWithNode } from './people-on-node-fixture.ts';

const [ANN, BEN] = [2, 3];

beforeEach(() => {
  for (const kind of ['warn', 'error'] as const) vi.spyOn(console, kind).mockReturnValue();
});
afterEach(() => void vi.restoreAllMocks());

async function annAndBen() {
  const world = await worldWithNode();
  const [ann, ben] = [await world.computer(ANN), await world.computer(BEN)];
  const link = await ann.makesRoom('Choir');
  // a link that is newer than a clock is refused before anything is asked
  await world.clock.pass(120_000);
  return { ...world, ann, ben, link };
}

type World = Awaited<ReturnType<typeof annAndBen>>;

test.each([45, -45])('a guest whose clock is off by %i seconds is let into a room on a node', async (seconds) => {
  const { clock, passUntil, ann, ben, link } = await annAndBen();
  ben.setsClock(seconds);
  await ben.asks(link);
  await passUntil(expect.poll(() => ann.knocks.cards).toHaveLength(1));
  await ann.answers('letIn');
  await clock.pass(30_000);
  expect(ben.phase()).toEqual({ at: 'joined' });
});

test.each([
  ['an hour ahead', 3600],
  ['100 seconds ahead', 100],
  ['100 seconds behind', -100],
])('a guest whose clock is %s reads that it is the clock', async (_how, seconds) => {
  const { clock, ann, ben, link } = await annAndBen();
  ben.setsClock(seconds);
  await ben.asks(link);
  await clock.pass(80_000);
  if (ann.knocks.cards.length > 0) await ann.answers('letIn');
  await clock.pass(80_000);
  const phase = ben.phase();
  expect(phase?.at === 'failed' ? phase.problem : ben.said.at(-1)).toBe(WRONG_CLOCK);
});

test.each([
  ['with the node’s pairing', (world: World) => world.ann],
  ['without it', secondComputer],
])('a keeper goes on in their room on a computer %s, after its clock had leapt ahead', async (_which, computerOf) => {
  const world = await annAndBen();
  const computer = await computerOf(world);
  await computer.comesBack();
  computer.setsClock(40 * DAY);
  await world.clock.pass(10_000);
  expect(computer.said.at(-1)).toBe(WRONG_CLOCK);
  await computer.turnsOff();
  await computer.comesBack();
  expect(computer.phase()).toMatchObject({ at: 'failed', problem: WRONG_CLOCK });
  computer.setsClock(0);
  await computer.comesBack();
  expect(computer.phase()).toEqual({ at: 'joined' });
});

test.each([
  ['a little behind', -45, false],
  ['far behind', -300, true],
])('a member whose clock is %s follows a room that moves, or reads why not', async (_how, seconds, isTooFar) => {
  const { clock, ann, join } = await roomOnRelay();
  const ben = await join(BEN);
  ben.setsClock(seconds);
  await ann.movesRoom();
  await clock.pass(60_000);
  if (isTooFar) {
    expect(ben.said.at(-1)).toBe(
      'This room has moved to node.example. This device will follow as soon as its clock is right: it seems to be wrong.',
    );
    ben.setsClock(0);
    await clock.pass(300_000);
  }
  await ben.settles();
  expect(ben.isOnNode()).toBe(true);
});
