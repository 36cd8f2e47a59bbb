import { expect, test, vi } from 'vitest';
import { RelayPool } from '../../../lib/nostr/relay-pool.ts';
import { localIdentity } from '../../../lib/room/credentials/local-identity.ts';
import { createMemoryStore } from '../../../lib/storage/memory-store.ts';
import { createFakeClock, type FakeClock, passWhile, settleQuickly } from '../../../testing/fake-clock.ts';
import { createMemoryArchive } from '../../../testing/memory-archive.ts';
import { PUBLIC_RELAY } from '../../../testing/relay-limits.ts';
import { createRelayOnClock } from '../../../testing/relay-on-clock.ts';
import type { Account } from '../account/account-context.ts';
import { openWindow } from '../joining/ways-in-fixture.ts';
import { listRoomRecords } from '../records/saved-room.ts';
import { watchSavedRoom } from './list/watch-saved-room.ts';

const RELAY = 'wss://relay.example/';
const DAY = 86_400_000;

type World = { readonly clock: FakeClock; readonly relay: ReturnType<typeof createRelayOnClock> };
type Computer = ReturnType<typeof createComputer>;

/** Members whose computers meet on a public relay, which takes nothing that is dated ahead. */
function createWorld(people: number): World & { readonly computers: readonly Computer[] } {
  const clock = createFakeClock(undefined, settleQuickly);
  const world = { clock, relay: createRelayOnClock(clock, PUBLIC_RELAY) };
  return { ...world, computers: Array.from({ length: people }, (_, index) => createComputer(world, index + 1)) };
}

/** A computer whose program starts and ends, and whose clock may be wrong. What it keeps stays. */
function createComputer({ clock, relay }: World, byte: number) {
  const disk = { device: createMemoryStore(), archive: createMemoryArchive() };
  const signer = localIdentity(new Uint8Array(32).fill(byte));
  let [ahead, mostAhead] = [0, 0];
  const own = { ...clock, nowMs: () => clock.nowMs() + ahead, steadyMs: () => clock.engineMs() + mostAhead };
  let program: ReturnType<typeof openWindow> | null = null;
  let watches: readonly (() => void)[] = [];

  function connect(): RelayPool {
    const openSocket = relay.openSocket as (url: string) => never;
    const pool = new RelayPool([RELAY], { clock: own, openSocket, random: () => 0.5 });
    return Object.assign(pool, { close: pool.close.bind(pool) });
  }

  const passUntil = (work: Promise<unknown>) => passWhile(clock, work);

  const here = () => {
    if (!program) throw new Error('The program does not run.');
    return program;
  };
  const session = () => here().room().session;

  return {
    pubkey: signer.pubkey,
    leaps(by: number): void {
      ahead += by;
      mostAhead = Math.max(mostAhead, ahead);
    },
    /** Watches over all rooms, as the list of them does. */
    async starts(): Promise<void> {
      program = openWindow({ clock: own, relay: { connect } }, { persona: signer.pubkey, ...disk });
      const { person, page, records } = program;
      await person.account.replace({ pubkey: signer.pubkey, method: 'nsec', signer } as unknown as Account);
      const news = { changed() {}, resaved() {}, ended() {}, knocked: () => () => {} };
      watches = listRoomRecords(records).flatMap(
        (room) => watchSavedRoom(room, person, page, { ...news, participant: () => signer.pubkey })?.close ?? [],
      );
      await clock.pass(10_000);
    },
    async ends(): Promise<void> {
      for (const end of watches) end();
      here().stage.show(null);
      await clock.pass(5000);
      program = null;
    },
    async makesRoom(name: string): Promise<string> {
      await passUntil(here().ways.start({ name, asks: false, lifetime: null }, new AbortController().signal));
      await clock.pass(3000);
      return here().stage.shown?.link ?? '';
    },
    async opens(link: string): Promise<void> {
      for (const end of watches) end();
      watches = [];
      here().ways.open(link, 'Garden', true);
      await passUntil(vi.dynamicImportSettled());
      await clock.pass(5000);
    },
    async says(text: string): Promise<void> {
      await passUntil(session().chat.send(text));
      await clock.pass(1000);
    },
    async removes({ pubkey }: { readonly pubkey: string }): Promise<void> {
      await passUntil(session().rekey({ removed: [pubkey], by: signer.pubkey }));
      await clock.pass(10_000);
    },
    async scrollsBack(): Promise<void> {
      for (let more = 1; more > 0; ) {
        const page = session().chat.loadOlder();
        await passUntil(page);
        more = await page;
      }
    },
    isIn: () => here().stage.shown !== null,
    device: () => session().device,
    reads: () =>
      session()
        .chat.messages()
        .map(({ text }) => text),
  };
}

test.each([
  ['two days', 2, 'at a start'],
  ['two months', 60, 'at a start'],
  ['two months', 60, 'while the program runs'],
  ['five years', 1826, 'at a start'],
])(
  'a clock that leaps ahead by %s, and comes back, costs the members no word, no key and no room (%s %s)',
  async (_by, days, when) => {
    const { clock, computers } = createWorld(4);
    const [ann, ben, cem, dan] = computers as [Computer, Computer, Computer, Computer];
    for (const each of computers) await each.starts();
    const office = await ann.makesRoom('Office');
    await ben.opens(office);
    await ben.says('Anybody here?');
    const inOffice = ben.device();
    const garden = await ann.makesRoom('Garden');
    for (const each of [ben, cem, dan]) await each.opens(garden);
    await ann.says('Welcome');
    await ann.removes(cem);
    await ben.says('Just us three');
    const inGarden = ben.device();

    if (when === 'while the program runs') ben.leaps(days * DAY);
    await clock.pass(60_000);
    await ben.ends();
    if (when === 'at a start') ben.leaps(days * DAY);
    // the wrong date goes on for two days
    for (const passed of [0, 2 * DAY]) {
      ben.leaps(passed);
      await ben.starts();
      await ben.opens(garden);
      await clock.pass(60_000);
      if (passed > 0) await ann.removes(dan);
      await ben.ends();
    }
    await ann.says('Just us two');
    ben.leaps(-(days + 2) * DAY);

    await ben.starts();
    await ben.opens(garden);
    await ben.says('Back again');
    expect(ann.reads()).toEqual(['Welcome', 'Just us three', 'Just us two', 'Back again']);
    expect([ben.reads(), ben.device()]).toEqual([ann.reads(), inGarden]);
    expect([cem, dan].map((each) => each.isIn())).toEqual([false, false]);
    await ben.opens(office);
    expect([ben.reads(), ben.device()]).toEqual([['Anybody here?'], inOffice]);
  },
);

test('members lose nothing that was said before another one was removed, whatever clocks say and however long ago it was', async () => {
  const { clock, computers } = createWorld(5);
  const [ann, ben, ...others] = computers as [Computer, Computer, ...Computer[]];
  for (const each of computers) await each.starts();
  const garden = await ann.makesRoom('Garden');
  for (const each of [ben, ...others]) await each.opens(garden);
  const said: string[] = [];
  for (const [index, other] of others.entries()) {
    const word = `Season ${index}`;
    await ben.says(word);
    said.push(word);
    await ann.removes(other);
    for (const each of [ann, ben]) await each.ends();
    await clock.sleep(90 * DAY);
    // a year ahead, for one visit
    ben.leaps(365 * DAY);
    for (const wrong of [365 * DAY, 0]) {
      await ben.starts();
      await ben.opens(garden);
      if (wrong > 0) await ben.ends();
      ben.leaps(-wrong);
    }
    await ann.starts();
    await ann.opens(garden);
  }
  for (const each of [ann, ben]) {
    await each.scrollsBack();
    expect(each.reads()).toEqual(said);
  }
});
