/*
 * Checks over simulated months that a room on a home node keeps its changes of key, although the
 * node drops every event at its expiry. roomOnNode builds the relay with that rule, and daysPass
 * moves the clock, removes what has expired and leaves the computers time to repeat. Two tests
 * follow a single removal through its repetitions. The last one draws random histories of several
 * computers of one keeper, then checks who can read her and who cannot.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createFakeClock, settleQuickly } from '../../../testing/fake-clock.ts';
import { createMemoryArchive } from '../../../testing/memory-archive.ts';
import { createMemoryRelay } from '../../../testing/memory-relay.ts';
import { seededRandom } from '../../../testing/moody-relay.ts';
import { seeds } from '../../../testing/seeds.ts';
import { nowSeconds } from '../../flow/clock.ts';
import { isEphemeralKind, type NostrEvent } from '../../nostr/event.ts';
import { generateDeviceKeys, localIdentity } from '../../room/credentials/local-identity.ts';
import { firstRekey } from '../../room/epochs/repeated-rekey.ts';
import { KINDS } from '../../room/kinds.ts';
import { createPerson, type Person } from '../person-fixture.ts';
import { expirationOf } from '../rekey-ledger.ts';
import { authoritySk, type SessionChanges } from '../session-fixture.ts';

vi.mock('../../crypto/nostr-keys.ts', () => import('../../../testing/quick-crypto.ts'));
vi.mock('../../crypto/nip44.ts', () => import('../../../testing/quick-crypto.ts'));

const SEEDS = seeds(process.env.NODE_FIRST_RUN, 40);
/**
 * At most 16 × 14 = 224 days go by in these steps, several times the 30 days for which the node
 * keeps an event.
 */
const STEPS = 16;
const DAY = 86_400;
/** As long as the keeper's computers may all be off. */
const FORTNIGHT = 14;

const isRekey = ({ kind }: NostrEvent) => kind === KINDS.ROOM_REKEY;

// devices warn when no other one was there to answer
beforeEach(() => void vi.spyOn(console, 'warn').mockImplementation(() => {}));
afterEach(() => void vi.restoreAllMocks());

/** A room that was made on a home node, which keeps nothing for longer than a month. Ann keeps it from several computers. */
function roomOnNode() {
  const world = { clock: createFakeClock(undefined, settleQuickly), relay: createMemoryRelay() };
  const { clock, relay } = world;
  const ann = localIdentity(generateDeviceKeys().secretKey);
  // Null accepts an event. The expiry must lie in the future and at most 30 days ahead, so a
  // repetition cannot outlast the limit by asking for more.
  relay.refuse = (event) => {
    const end = expirationOf(event);
    const isSound = end > nowSeconds(clock) && end <= nowSeconds(clock) + 30 * DAY;
    return isSound ? null : { error: new Error('invalid: expiration') };
  };

  async function daysPass(count: number): Promise<void> {
    await clock.sleep(count * DAY * 1000);
    // Goes through a copy, because losing an event changes the relay's own list.
    for (const event of [...relay.events]) {
      if (isEphemeralKind(event.kind) || expirationOf(event) <= nowSeconds(clock)) relay.lose(event.id);
    }
    // A computer's first look comes 60 to 120 seconds after it begins, so 150 seconds are enough
    // for it and for publishing.
    await clock.pass(150_000);
  }

  // All computers share Ann's identity and the authority's key, but each is a device of its own.
  // Members get neither.
  const computer = (name: string) =>
    createPerson(world, name, { room: { isOnNode: true, authoritySk }, person: { identity: ann } });
  const member = (name: string, on?: SessionChanges['on']) =>
    createPerson(world, name, { room: { isOnNode: true }, on });
  return { ...world, ann, daysPass, computer, member };
}

async function removes(keeper: Person, { pubkey }: Person, { clock }: ReturnType<typeof roomOnNode>): Promise<void> {
  // Started without waiting, because the rekey needs the clock to move before it can finish.
  const removal = keeper.here().rekey({ removed: [pubkey] });
  await clock.pass(20_000);
  await removal;
}

test('a change of key is repeated before the node forgets it, and is the same change for all who hear it again', async () => {
  const world = roomOnNode();
  const { relay, daysPass, computer, member } = world;
  const conflict = vi.fn();
  const desktop = computer('desktop');
  const [ben, cem] = [member('Ben', { conflict }), member('Cem')];
  for (const each of [desktop, ben, cem]) await each.comes();
  const news = vi.fn();
  ben.here().onLockNews(news);
  await removes(desktop, cem, world);
  // The stream after the removal. A repetition that counted as a new key would change it.
  const { stream } = ben.here().chat;
  const [rekey] = relay.events.filter(isRekey);
  // Twelve weeks are 84 days, so the change has to be repeated several times over. With a life of
  // 30 days, a rekey is repeated from about day 15 and dropped on day 30; in between the node
  // holds two copies, but not three.
  for (let week = 0; week < 12; week++) {
    await daysPass(7);
    const kept = relay.events.filter(isRekey);
    expect(kept.length).toBeGreaterThan(0);
    expect(kept.length).toBeLessThan(3);
    // Copies may differ in their expiry, but time and content must stay those of the first one.
    expect(new Set(kept.map(({ content, created_at }) => `${created_at} ${content}`)).size).toBe(1);
  }
  // The first event itself has expired long ago, so what is left are repetitions.
  expect(relay.events).not.toContain(rekey);
  expect(ben.here().chat.stream).toBe(stream);
  // The one piece of news is the removal. Hearing it again must not announce it again.
  expect(news).toHaveBeenCalledTimes(1);
  expect(conflict).not.toHaveBeenCalled();
});

test('a keeper’s computer on which an earlier version has kept a repetition knows it for the same change, and repeats that', async () => {
  const world = roomOnNode();
  const { relay, daysPass, computer, member, ann } = world;
  const archive = createMemoryArchive();
  const conflict = vi.fn();
  const [desktop, cem] = [computer('desktop'), member('Cem')];
  for (const each of [desktop, cem]) await each.comes();
  await removes(desktop, cem, world);
  const [rekey] = relay.events.filter(isRekey);
  // After 16 days the first rekey has at most 14 left. That is less than the 15 at which a keeper
  // repeats, so the archive gets a repetition too.
  await daysPass(16);
  for (const event of relay.events.filter(isRekey)) archive.keep(event);
  // From here on the laptop alone can repeat, with what it finds in its archive and on the relay.
  await desktop.goes();

  const room = { isOnNode: true, authoritySk };
  const laptop = createPerson(world, 'laptop', {
    room,
    person: { identity: ann },
    device: { archive },
    on: { conflict },
  });
  await laptop.comes();
  // 32 days after the removal the first event is gone, and the desktop's repetition is due in its
  // turn.
  await daysPass(16);
  expect(conflict).not.toHaveBeenCalled();
  const changes = relay.events.filter(isRekey).map((event) => firstRekey(event).id);
  // Each copy must lead back to the first rekey. An empty relay would fail here as well, since an
  // empty set is not equal to this one.
  expect(new Set(changes)).toEqual(new Set([rekey?.id]));
});

test.each(SEEDS)(
  'whichever computer the keeper comes back to after months, she is with the members, and no removed one reads along (%i)',
  async (seed) => {
    // All choices are drawn from the seed, so a failing history can be run again by its number.
    const random = seededRandom(seed);
    // The list must not be empty, or the cast hides an undefined.
    const pick = <T>(from: readonly T[]) => from[Math.floor(random() * from.length)] as T;
    const world = roomOnNode();
    const { clock, daysPass, computer, member } = world;
    const computers = [computer('first'), computer('second')];
    let members = Array.from({ length: 8 }, (_, index) => member(`${index}`));
    const removed: Person[] = [];
    const news: ReturnType<typeof vi.fn>[] = [];
    await computers[0]?.comes();
    for (const each of members) {
      await each.comes();
      const heard = vi.fn();
      each.here().onLockNews(heard);
      news.push(heard);
    }

    async function goOn(days: number): Promise<void> {
      await daysPass(days);
      if (here().length > 0) return;
      // one of them is on for a few minutes, and that is enough
      const short = pick(computers);
      // The visits keep the gap between two looks at 14 days, one less than the 15 days before
      // expiry at which a rekey is repeated.
      await short.comes();
      await clock.pass(150_000);
      await short.goes();
    }
    async function keepersRemove(keepers: readonly Person[]): Promise<void> {
      // Each keeper removes a different member: two keepers with eight members take the first two
      // and leave six. Without a keeper nothing happens, and below four members nobody is removed,
      // so at least two stay to read the last message.
      const gone = members.slice(0, keepers.length);
      if (gone.length === 0 || members.length < 4) return;
      // All removals start before the first is awaited, so two keepers change the same key at the
      // same time.
      const removals = keepers.map((keeper, index) => removes(keeper, gone[index] as Person, world));
      for (const removal of removals) await removal;
      members = members.filter((each) => !gone.includes(each));
      removed.push(...gone);
    }
    const here = () => computers.filter(({ isHere }) => isHere);

    // Each of the nine entries is equally likely, so one that is listed twice comes up twice as
    // often.
    const steps = [
      () => pick(computers).comes(),
      () => pick(computers).comes(),
      () => pick(computers).goes(),
      async () => {
        const made = computer(`new ${computers.length}`);
        if (computers.length < 4) computers.push(made);
        await made.comes();
      },
      () => keepersRemove(here().slice(0, 1)),
      // without knowing of each other
      () => keepersRemove(here().slice(0, 2)),
      () => goOn(FORTNIGHT),
      () => goOn(FORTNIGHT),
      () => goOn(3),
    ];
    for (let step = 0; step < STEPS; step++) await pick(steps)();

    // In about four of ten runs she returns on a computer that has stored nothing and must learn
    // all removals from the node.
    const back = random() < 0.4 ? computer('the newest') : pick(computers);
    for (const each of computers) await each.goes();
    await daysPass(FORTNIGHT);
    await back.comes();
    // Time to catch up with the changes of key before she writes; a message under an old key could
    // reach a removed member.
    await clock.pass(10_000);
    await back.says('Back from the mountains');
    await clock.pass(2000);
    for (const { pubkey } of removed) expect(back.here().isRemoved(pubkey)).toBe(true);
    for (const each of members) expect(each.reads()).toContain(`${back.name}: Back from the mountains`);
    for (const each of removed) expect(each.reads()).not.toContain(`${back.name}: Back from the mountains`);
    for (const heard of news) {
      // Calls are compared as text, because two equal arrays would count as different in a set.
      // The listeners of removed members are checked too.
      const lines = heard.mock.calls.map((line) => JSON.stringify(line));
      expect(new Set(lines).size).toBe(lines.length);
    }
  },
);
