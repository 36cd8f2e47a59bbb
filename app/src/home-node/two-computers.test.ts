import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { nowSeconds } from '../../../lib/flow/clock.ts';
import { DAY } from '../../../lib/home-node/home-node-fixture.ts';
import { seededRandom } from '../../../testing/moody-relay.ts';
import { seeds } from '../../../testing/seeds.ts';
import { readRoomOwnerRecord, saveRoomOwnerRecord } from '../records/room-owner.ts';
import { listRoomRecords } from '../records/saved-room.ts';
import { secondComputer, worldWithNode } from './people-on-node-fixture.ts';

const [ANN, BEN, CEM, DORA] = [2, 3, 4, 5];
const STEPS = 14;
type Computer = Awaited<ReturnType<Awaited<ReturnType<typeof worldWithNode>>['computer']>>;
const RUNS = seeds(process.env.KEEPING_FIRST_RUN, 4);

beforeEach(() => {
  for (const kind of ['warn', 'error'] as const) vi.spyOn(console, kind).mockReturnValue();
});
afterEach(() => void vi.restoreAllMocks());

/** Ann keeps a room on her node from two computers, and Cem has its link. */
async function keptFromTwoComputers(isMoved = false) {
  const world = await worldWithNode();
  const laptop = await world.computer(ANN);
  await (isMoved ? laptop.makesRelayRoom('Choir') : laptop.makesRoom('Choir'));
  if (isMoved) await laptop.movesRoom();
  const { link } = laptop.room();
  const desktop = await secondComputer({ ...world, ann: laptop });
  return { ...world, laptop, desktop, cem: await world.computer(CEM), link };
}

test.each([
  ['and told the desktop', true],
  ['without a connection to the room', false],
])('a guest who closed the page while the laptop let them in, %s, is let in by the desktop', async (_how, isTold) => {
  const { clock, laptop, desktop, cem, link } = await keptFromTwoComputers();
  await cem.asks(link);
  await cem.turnsOff();
  if (!isTold)
    vi.spyOn(laptop.room().session.channel('control'), 'send').mockRejectedValue(new Error('The line is cut'));
  await laptop.answers('letIn');
  await laptop.turnsOff();

  await desktop.comesBack();
  await cem.asks(link);
  if (desktop.knocks.cards.length > 0) await desktop.answers('letIn');
  await clock.pass(10_000);
  expect(cem.phase()).toEqual({ at: 'joined' });
  await cem.says('Thank you');
  expect(desktop.texts()).toEqual(['Thank you']);
});

test('a member whom the desktop removed stays out when only the laptop, off for a month, keeps the room', async () => {
  const { clock, node, laptop, desktop, cem, link } = await keptFromTwoComputers();
  await cem.asks(link);
  await laptop.answers('letIn');
  const { device } = cem.room().session;
  const mayEnter = () =>
    [...node.rooms.values()]
      .flatMap(({ grants }) => [...grants.values()])
      .some((each) => each.device === device && each.status === 'active' && each.expiration > nowSeconds(clock));
  expect(mayEnter()).toBe(true);
  await desktop.comesBack();
  await laptop.turnsOff();
  await desktop.removes(cem.pubkey);
  await desktop.turnsOff();
  await clock.sleep(35 * DAY * 1000);
  await laptop.comesBack();
  expect(mayEnter()).toBe(false);
  // the account tells this computer a little later
  const { roomId } = laptop.room().session;
  const known = readRoomOwnerRecord(desktop.records, roomId, laptop.pubkey);
  if (known) saveRoomOwnerRecord(laptop.records, roomId, laptop.pubkey, known);
  await clock.pass(300_000);
  expect(mayEnter()).toBe(false);
});

/** The laptop has let Ben and Cem in, and was off for five weeks, as was the desktop. Its signer is away. */
async function backWithoutSigner(meanwhile: (desktop: Computer, cem: Computer) => Promise<void>) {
  const world = await keptFromTwoComputers();
  const { clock, laptop, desktop, cem, link, computer } = world;
  const ben = await computer(BEN);
  for (const guest of [ben, cem]) {
    await guest.asks(link);
    await laptop.answers('letIn');
    await guest.turnsOff();
  }
  await desktop.comesBack();
  await laptop.turnsOff();
  await meanwhile(desktop, cem);
  await desktop.turnsOff();
  await clock.sleep(35 * DAY * 1000);
  await laptop.comesBack({ hearsAccount: false });
  return { ...world, ben };
}
const asking = ({ knocks }: Computer) => knocks.cards.map(({ guest }) => guest.account);

test('after a month without a word from the account, the laptop asks about a member until it has heard that they belong', async () => {
  const { clock, laptop, ben, link } = await backWithoutSigner(async () => {});
  await ben.asks(link);
  expect([asking(laptop), laptop.knocks.cards[0]?.guest.warning]).toEqual([
    [ben.pubkey],
    expect.stringContaining('off for a month'),
  ]);
  laptop.hearsAccount();
  await clock.pass(10_000);
  expect([asking(laptop), ben.phase()?.at]).toEqual([[], 'joined']);
});

test('the laptop lets no member in until it has the room’s key from the desktop, and a removed member not even then', async () => {
  const { clock, laptop, desktop, ben, cem, link } = await backWithoutSigner((keeper, gone) =>
    keeper.removes(gone.pubkey),
  );
  for (const guest of [ben, cem]) await guest.asks(link);
  expect(asking(laptop)).toEqual([ben.pubkey, cem.pubkey]);
  const { roomId } = laptop.room().session;
  const known = readRoomOwnerRecord(desktop.records, roomId, laptop.pubkey);
  if (known) saveRoomOwnerRecord(laptop.records, roomId, laptop.pubkey, known);
  laptop.hearsAccount();
  await clock.pass(10_000);
  expect([ben, cem].map((guest) => guest.phase()?.at)).toEqual(['asking', 'asking']);

  await desktop.comesBack();
  await clock.pass(60_000);
  expect([ben, cem].map((guest) => guest.phase()?.at)).toEqual(['joined', 'asking']);
  await laptop.says('Back from the mountains');
  expect([desktop, ben].map((each) => each.texts())).toEqual([
    ['Back from the mountains'],
    ['Back from the mountains'],
  ]);
});

test('the laptop, which was off for a month, gets the key that the desktop has given the room meanwhile', async () => {
  const { clock, laptop, desktop, cem, link, computer } = await keptFromTwoComputers();
  const ben = await computer(BEN);
  for (const guest of [ben, cem]) {
    await guest.asks(link);
    await laptop.answers('letIn');
  }
  await desktop.comesBack();
  await laptop.turnsOff();
  await desktop.removes(cem.pubkey);
  for (let week = 0; week < 5; week++) {
    await clock.sleep(7 * DAY * 1000);
    await clock.pass(70_000);
  }
  await laptop.comesBack();
  await clock.pass(10_000);
  await laptop.says('Back from the mountains');
  await ben.says('Welcome');
  const all = ['Back from the mountains', 'Welcome'];
  expect([laptop.texts(), desktop.texts(), ben.texts()]).toEqual([all, all, all]);
});

test.each([
  ['was off for two months', false],
  ['is new', true],
])(
  'a computer of the keeper’s that %s gets the room’s present key where only a member is there',
  async (_how, isNew) => {
    const world = await keptFromTwoComputers();
    const { clock, laptop, desktop, cem, link, computer } = world;
    const [ben, dora] = [await computer(BEN), await computer(DORA)];
    for (const guest of [ben, cem, dora]) {
      await guest.asks(link);
      await laptop.answers('letIn');
    }
    await laptop.turnsOff();
    await desktop.comesBack();
    for (const guest of [cem, dora]) {
      await desktop.removes(guest.pubkey);
      for (let fortnight = 0; fortnight < 2; fortnight++) {
        await clock.sleep(14 * DAY * 1000);
        await clock.pass(130_000);
      }
    }
    await desktop.turnsOff();
    const back = isNew ? await secondComputer({ ...world, ann: desktop }) : laptop;
    await back.comesBack();
    await clock.pass(10_000);
    await back.says('Back from the mountains');
    await ben.says('Welcome');
    const all = ['Back from the mountains', 'Welcome'];
    expect([back.texts(), ben.texts()]).toEqual([all, all]);
    expect([cem, dora].map(({ pubkey }) => back.room().session.isRemoved(pubkey))).toEqual([true, true]);
  },
);

test.each(RUNS)(
  'whatever happens in months, one computer of the keeper is enough for all members (%i)',
  async (seed) => {
    const random = seededRandom(seed);
    const pick = <T>(from: readonly T[]) => from[Math.floor(random() * from.length)] as T;
    const { clock, mood, passUntil, computer, laptop, desktop, cem, link } = await keptFromTwoComputers();
    const keepers = [laptop, desktop];
    const guests = [await computer(BEN), cem];
    const isThere = (who: Computer) => who.phase()?.at === 'joined';

    async function comes(guest: Computer): Promise<void> {
      if (listRoomRecords(guest.records).length > 0) await guest.comesBack();
      if (!isThere(guest)) await guest.asks(link);
    }
    async function letsIn(keeper: Computer): Promise<void> {
      while (isThere(keeper) && keeper.knocks.cards.length > 0) await keeper.answers('letIn');
    }
    async function days(count: number): Promise<void> {
      for (let day = 0; day < count; day++) await clock.sleep(DAY * 1000);
      await clock.pass(70_000);
    }

    const steps = [
      () => comes(pick(guests)),
      () => comes(pick(guests)),
      () => pick(guests).turnsOff(),
      () => letsIn(pick(keepers)),
      () => letsIn(pick(keepers)),
      () => pick(keepers).comesBack(),
      () => pick(keepers).turnsOff(),
      async () => {
        const keeper = pick(keepers);
        await keeper.turnsOff();
        await keeper.looksAway();
      },
      () => days(1),
      () => days(35),
      async () => {
        if (mood.answer) delete mood.answer;
        else mood.answer = () => new Response('', { status: 502 });
      },
    ];
    for (let step = 0; step < STEPS; step++) await pick(steps)();

    delete mood.answer;
    const [here, away] = random() < 0.5 ? keepers : keepers.toReversed();
    await away?.turnsOff();
    await here?.turnsOff();
    await here?.comesBack();
    await clock.pass(70_000);
    expect(here?.phase()).toEqual({ at: 'joined' });
    for (const guest of guests) {
      await guest.turnsOff();
      await comes(guest);
      await letsIn(here as Computer);
      await clock.pass(20_000);
      expect(guest.phase()).toEqual({ at: 'joined' });
    }
    await here?.says('All here?');
    await passUntil(expect.poll(() => guests.map((each) => each.texts().at(-1))).toEqual(['All here?', 'All here?']));
  },
);
