/*
 * Checks that a conversation log which stays open misses nothing while relays come and go,
 * computers sleep and clocks are wrong. `createTalk` sets up one fake clock, a few relays and
 * three writers. `write` brings a sealed message to some of the relays, now or later, and `open`
 * connects a log with its own archive and perhaps its own clock. The tests cut connections, write
 * meanwhile, let time pass and compare the texts in the log with what should be there.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type AbsentRelay, createAbsentRelays } from '../../testing/absent-relays.ts';
import { createFakeClock, settleQuickly } from '../../testing/fake-clock.ts';
import { createMemoryArchive } from '../../testing/memory-archive.ts';
import { seededRandom } from '../../testing/moody-relay.ts';
import { seeds } from '../../testing/seeds.ts';
import { publicKeyOf } from '../crypto/nostr-keys.ts';
import { type Clock, nowSeconds } from '../flow/clock.ts';
import type { ArchivePort } from './archive-port.ts';
import { createConversationLog } from './conversation-log.ts';
import { createWriter, DAY, epoch, roomId, texts } from './conversation-log-fixture.ts';
import { sealChatMessage } from './envelope.ts';

// The replaced modules must be the same for writers and log, since one side seals what the other
// opens.
vi.mock('../crypto/nostr-keys.ts', () => import('../../testing/quick-crypto.ts'));
vi.mock('../crypto/nip44.ts', () => import('../../testing/quick-crypto.ts'));

const HOUR_MS = 3_600_000;
/** By then, relays that were away for a short time have also been asked for older events that reached them meanwhile. */
const SETTLED_MS = 2_400_000;

beforeEach(() => void vi.spyOn(console, 'warn').mockImplementation(() => {}));
afterEach(() => void vi.restoreAllMocks());

/** Ann, Ben and Cat write. Each sends at once, or within a day when there is a connection again. */
function createTalk(random: () => number) {
  const clock = createFakeClock(undefined, settleQuickly);
  const world = createAbsentRelays(clock);
  // Each writer's clock is off by a fixed amount of up to 300 seconds in either direction.
  const people = ['Ann', 'Ben', 'Cat'].map((name, index) => ({
    ...createWriter(clock, index + 2, name, 400 * DAY),
    ahead: Math.round((random() - 0.5) * 600),
  }));
  let count = 0;

  function write(to: readonly AbsentRelay[] = world.relays, lateMs = 0, moreAhead = 0): void {
    const { credential, deviceSk, ahead } = people[count % people.length] as (typeof people)[number];
    // The count picks the writer above and only then goes up, so message "0" is Ann's, "1" Ben's,
    // and "3" Ann's again. The text also serves as the id.
    const text = `${count++}`;
    const who = { credential, participant: credential.pubkey, device: publicKeyOf(deviceSk) };
    const event = sealChatMessage(
      { ...who, id: text, text, sentAt: nowSeconds(clock) + ahead + moreAhead },
      { stream: epoch, deviceSk },
    );
    // The event is sealed now and delivered after `lateMs`, so a late message reaches the relays
    // with its old date.
    clock.later(() => world.bring(event, to), lateMs);
  }

  function open(archive: ArchivePort, own: Clock = clock) {
    const pool = world.connect(random, own);
    const log = createConversationLog({ transport: pool, clock: own, archive, roomId, epoch, isMember: () => true });
    const close = () => {
      log.close();
      pool.close();
    };
    return { log, close };
  }

  return { clock, ...world, write, open };
}

test.each(seeds(process.env.HISTORY_FIRST_RUN, 15))(
  'a room that stays open for weeks has all that a request for everything finds, over sleeps and relays that go (%i)',
  async (seed) => {
    const random = seededRandom(seed);
    const happens = (chance: number) => random() < chance;
    const { clock, relays, write, open } = createTalk(random);
    let ahead = 0;
    // `nowMs` reads `ahead` on each call, so the device's clock can jump while the log stays open.
    const own = { ...clock, nowMs: () => clock.nowMs() + ahead };
    const mine = open(createMemoryArchive(), own);

    for (let day = 1; day <= 20; day++) {
      // the computer sleeps, or single relays are away, some for days
      const isAsleep = happens(0.5);
      for (const relay of relays) {
        // A relay that is away stays so for another day with a chance of 0.7, which gives absences
        // of several days. During sleep all are away.
        relay.isAway = isAsleep || (relay.isAway ? happens(0.7) : happens(0.3));
        if (relay.isAway || happens(0.2)) relay.cut();
      }
      // On one day in five, on average, the clock is set: half of these times to the right time,
      // otherwise up to two days off in either direction.
      if (happens(0.2)) ahead = happens(0.5) ? 0 : (random() - 0.5) * 4 * DAY * 1000;
      const end = clock.nowMs() + random() * 24 * HOUR_MS;
      while (clock.nowMs() < end) {
        const to = relays.filter(() => happens(0.5));
        // Each message reaches at least one relay, or no log could ever find it. Some arrive late,
        // by less than a day.
        write(to.length > 0 ? to : relays.slice(0, 1), happens(0.3) ? random() * 23.9 * HOUR_MS : 0);
        await clock.pass(random() * 4 * HOUR_MS);
      }
      if (isAsleep) for (const relay of relays) relay.isAway = false;
      // Most days go by without a comparison, so that gaps can pile up. The last day always has
      // one.
      if (!happens(0.3) && day < 20) continue;

      const before = relays.map(({ isAway }) => isAway);
      for (const relay of relays) relay.isAway = false;
      ahead = 0;
      await clock.pass(SETTLED_MS);
      // This second log starts with an empty archive and without `spans`, so it knows of nothing
      // that it could leave out of its request. Its result is the measure for the log that stayed
      // open.
      const whole = open({ ...createMemoryArchive(), spans: undefined });
      await clock.pass(SETTLED_MS);
      expect(texts(mine.log)).toEqual(texts(whole.log));
      whole.close();
      // Relays return to their state before the comparison, so that a long absence is not cut
      // short by it.
      relays.forEach((relay, index) => {
        relay.isAway = before[index] ?? false;
      });
    }
    mine.close();
  },
);

test('what only one relay has comes as a whole when that relay is back, however few events it returns at once', async () => {
  const { clock, relays, write, open } = createTalk(seededRandom(1));
  const { log, close } = open(createMemoryArchive());
  write();
  await clock.pass(HOUR_MS);
  const [first] = relays as [AbsentRelay];
  first.isAway = true;
  first.cut();
  // Three times as many messages as the relay returns at once, a minute apart, so one answer
  // cannot hold them all and further pages have to be requested.
  for (let count = 0; count < 3 * first.mostAtOnce; count++) {
    write([first]);
    await clock.pass(60_000);
  }
  first.isAway = false;
  await clock.pass(SETTLED_MS);
  expect(texts(log)).toHaveLength(1 + 3 * first.mostAtOnce);
  close();
});

test('once a clock is right that was weeks ahead, a message from another such clock hides nothing', async () => {
  const { clock, relays, write, open } = createTalk(seededRandom(1));
  // `ahead` is in seconds here, and in milliseconds in the test with seeds above.
  let ahead = 20 * DAY;
  const { log, close } = open(createMemoryArchive(), { ...clock, nowMs: () => clock.nowMs() + ahead * 1000 });
  // Dated 19 days ahead, the message still lies in the past for a device whose clock is 20 days
  // ahead.
  write(relays, 0, 19 * DAY);
  // The first round runs with the wrong clock and the second with the right one. Each writes a
  // message during an absence, which makes three with the one above.
  for (const isRight of [false, true]) {
    await clock.pass(HOUR_MS);
    if (isRight) ahead = 0;
    for (const relay of relays) relay.isAway = true;
    for (const relay of relays) relay.cut();
    write();
    await clock.pass(HOUR_MS);
    for (const relay of relays) relay.isAway = false;
  }
  await clock.pass(SETTLED_MS);
  expect(texts(log)).toHaveLength(3);
  close();
});

test('after a night, a relay sends again what it may have received since, and not the weeks before', async () => {
  const { clock, relays, write, open } = createTalk(seededRandom(1));
  for (let count = 0; count < 200; count++) {
    write();
    // Two hundred messages over 20 days are one every 2.4 hours.
    await clock.pass((20 * DAY * 1000) / 200);
  }
  const sent = () => relays.reduce((sum, { bytesSent }) => sum + bytesSent, 0);
  const { log, close } = open(createMemoryArchive());
  await clock.pass(SETTLED_MS);
  // The bytes of the first load, with all the weeks in it, are the measure for what the night may
  // cost.
  const first = sent();
  for (const relay of relays) relay.isAway = true;
  for (const relay of relays) relay.cut();
  await clock.pass(8 * HOUR_MS);
  for (const relay of relays) relay.isAway = false;
  await clock.pass(SETTLED_MS);
  expect(texts(log)).toHaveLength(200);
  // Nothing was written during the eight hours, so a full repetition would cost about as much as
  // `first`. The limit is a fifteenth of that.
  expect(sent() - first).toBeLessThan(first / 15);
  close();
});
