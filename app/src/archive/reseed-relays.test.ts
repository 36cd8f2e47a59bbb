/*
 * Checks reseeding in a room with two relays, A and B, from the side of one device. `setUp` builds
 * the archive, relays, turns and pace once, and `run` starts a round on them and lets a minute
 * pass, so later rounds in a test depend on what earlier ones left behind. Tests fill the stores
 * with `has`, empty them with `losesAll`, move the clock, and compare `sent`, which holds relay
 * and text of what the latest round published.
 */
import type { Event } from 'nostr-tools/core';
import { expect, test } from 'vitest';
import { publicKeyOf } from '../../../lib/crypto/nostr-keys.ts';
import { type NostrEvent, signEvent } from '../../../lib/nostr/event.ts';
import { createMemoryStore } from '../../../lib/storage/memory-store.ts';
import { EventStore } from '../../../testing/event-store.ts';
import { createFakeClock } from '../../../testing/fake-clock.ts';
import { createMemoryArchive } from '../../../testing/memory-archive.ts';
import { createSharedStore } from '../records/stores.ts';
import { createReseedPace } from './reseed-pace.ts';
import { reseedArchivedEvents } from './reseed-relays.ts';
import { createReseedTurns } from './reseed-turns.ts';

const [annSk, benSk] = [1, 2].map((byte) => new Uint8Array(32).fill(byte)) as [Uint8Array, Uint8Array];
const [A, B] = ['wss://a.example/', 'wss://b.example/'] as const;
const ROOM = 'ab'.repeat(32);
const STREAM = { kind: 1460, d: ROOM, limit: 500 };
const START = 1_767_225_600;
/**
 * Milliseconds, for `clock.pass`, whereas `START` and `created_at` are in seconds.
 */
const [HOUR, DAY] = [3_600_000, 24 * 3_600_000];

/**
 * A higher index is newer, and the text is the index, so '14' in `sent` is the message from
 * `START` - 986.
 */
const said = (index: number, tags: readonly string[][] = []) =>
  signEvent({ kind: 1460, created_at: START - 1000 + index, tags: [['d', ROOM], ...tags], content: `${index}` }, annSk);
const asksToDelete = (secretKey: Uint8Array, { id }: NostrEvent, kind = 5) =>
  signEvent({ kind, created_at: START, tags: [['e', id]], content: '' }, secretKey);

type Relay = { store: EventStore; asked: number; isSilent: boolean };

/** A device that has kept these messages, in a room with two relays. */
function setUp(kept: readonly NostrEvent[], own = publicKeyOf(annSk)) {
  const clock = createFakeClock(START * 1000);
  const pace = createReseedPace(clock);
  const archive = createMemoryArchive();
  for (const event of kept) archive.keep(event);
  const relays = new Map<string, Relay>(
    [A, B].map((url) => [url, { store: new EventStore(() => 0), asked: 0, isSilent: false }]),
  );
  const relay = (url: string) => relays.get(url) as Relay;
  const sent: [string, string][] = [];
  const sentAt: number[] = [];
  // Shared by all rounds of one `setUp`. With new turns in `start`, no round would know that a
  // relay had its turn today.
  const turns = createReseedTurns(createSharedStore(createMemoryStore()), ROOM, clock);
  const has = (url: string, ...events: readonly NostrEvent[]) => {
    for (const event of events) relay(url).store.add(event as Event);
  };
  /** Also what it was asked to delete. */
  const losesAll = (url: string) => {
    relay(url).store = new EventStore(() => 0);
  };

  function start(budget?: number) {
    // Emptied in place, because the tests hold on to these same arrays.
    sent.length = 0;
    sentAt.length = 0;
    for (const each of relays.values()) each.asked = 0;
    return reseedArchivedEvents([STREAM], {
      archive,
      turns,
      clock,
      pace,
      own,
      signal: new AbortController().signal,
      ...(budget !== undefined && { budget }),
      pool: {
        describe: () => [A, B].map((url) => ({ url, read: true, write: true })),
        async query(url, filters) {
          // Counts questions that a silent relay leaves unanswered, too.
          relay(url).asked++;
          const found = relay(url).store.find(filters as unknown as Parameters<EventStore['find']>[0]) as NostrEvent[];
          return relay(url).isSilent ? { events: [], complete: false } : { events: found, complete: true };
        },
        async publishQuietly(url, event) {
          sent.push([url, event.content]);
          sentAt.push(clock.nowMs());
          has(url, event);
        },
      },
    });
  }

  async function run(budget?: number) {
    // Awaiting the round at once would hang on its first pause; the clock has to move in between.
    const ending = start(budget);
    await clock.pass(60_000);
    return ending;
  }
  return { clock, archive, relay, has, losesAll, start, run, sent, sentAt };
}

const all = Array.from({ length: 20 }, (_, index) => said(index));

test('a relay gets back the newest of what it has lost, once a day', async () => {
  const { clock, has, run, sent, relay } = setUp(all);
  // A lacks 10 to 14. The budget of 3 takes 14, 13 and 12, and leaves 11 and 10 for a later round.
  has(A, ...all.slice(0, 10), ...all.slice(15));
  has(B, ...all);
  expect(await run(3)).toEqual(new Map([[A, 3]]));
  expect(sent).toEqual([
    [A, '14'],
    [A, '13'],
    [A, '12'],
  ]);

  expect([await run(), relay(A).asked, relay(B).asked]).toEqual([new Map(), 0, 0]);
  // Ten minutes are enough to go on with an unfinished relay. Once nothing is left over, the next
  // question waits for a full day.
  await clock.pass(600_000);
  expect(await run()).toEqual(new Map([[A, 2]]));
  await clock.pass(23 * 3_600_000);
  expect([await run(), relay(A).asked]).toEqual([new Map(), 0]);
  await clock.pass(3_600_000);
  // what it holds, and what was deleted there
  expect([await run(), relay(A).asked]).toEqual([new Map(), 2]);
});

test('what must not go out stays here', async () => {
  const [forged, quiet, over] = [said(30), said(31), said(32, [['expiration', String(START - 1)]])];
  // All three are newer than 0 and 1, so they would head the list if they were let through. The
  // forged one differs from a valid event only in its signature.
  const { archive, run, sent } = setUp([...all.slice(0, 2), { ...forged, sig: '0'.repeat(128) }, over]);
  archive.keep(quiet, { quiet: true });
  await run();
  expect(sent).toEqual([
    [A, '1'],
    [B, '1'],
    [A, '0'],
    [B, '0'],
  ]);
});

test('a message that its sender has deleted does not come back, whichever relay knows of the deletion', async () => {
  const { clock, has, run, sent, relay } = setUp(all);
  const [first, second] = all as [NostrEvent, NostrEvent];
  has(A, ...all.slice(2));
  // Ann wrote both messages, so her request removes 0, while Ben's request for 1 has no effect.
  has(B, ...all.slice(2), asksToDelete(annSk, first), asksToDelete(benSk, second));
  relay(B).isSilent = true;
  await run();
  // Even A, which did answer, gets nothing: the silent B could know of a deletion, and here it
  // does.
  expect(sent).toEqual([]);
  await clock.pass(600_000);
  relay(B).isSilent = false;
  await run();
  expect(sent).toEqual([
    [A, '1'],
    [B, '1'],
  ]);
});

test('what was heard to be deleted stays away, also when no relay knows of it any more', async () => {
  const { clock, has, losesAll, run, sent } = setUp(all.slice(0, 3));
  const [first, second] = all as [NostrEvent, NostrEvent];
  // one relay does as it is told, and the other keeps what it has
  has(A, ...all.slice(0, 3), asksToDelete(annSk, first));
  // Kind 7 points to the message with the same tag as a deletion, but deletes nothing, so 1 may go
  // out later.
  has(B, first, second, asksToDelete(annSk, second, 7));
  await run();
  expect(sent).toEqual([[B, '2']]);
  // With both stores empty, only what this device remembers from the first round can hold 0 back.
  for (const url of [A, B]) losesAll(url);
  await clock.pass(DAY);
  await run();
  expect(sent.toSorted()).toEqual([
    [A, '1'],
    [A, '2'],
    [B, '1'],
    [B, '2'],
  ]);
});

test('a member who was away for long gives back only those messages of others that some relay still has', async () => {
  const bens = signEvent({ kind: 1460, created_at: START - 900, tags: [['d', ROOM]], content: 'Ben' }, benSk);
  const { clock, has, losesAll, run, sent } = setUp([...all.slice(0, 3), bens], publicKeyOf(benSk));
  has(A, ...all.slice(0, 3), bens);
  await run();
  // After nine days Ben could have missed a deletion. Message 2, which no relay holds any more,
  // stays here, while his own goes out regardless.
  await clock.pass(9 * DAY);
  losesAll(A);
  losesAll(B);
  // somebody else has given it back meanwhile
  has(A, ...all.slice(0, 2));
  await run();
  expect(sent.toSorted()).toEqual([
    [A, 'Ben'],
    [B, '0'],
    [B, '1'],
    [B, 'Ben'],
  ]);
  // B still holds 0 and 1 from the round before, which is enough to give them back to A. Message 2
  // is still withheld.
  losesAll(A);
  await clock.pass(DAY);
  await run();
  expect(sent.toSorted()).toEqual([
    [A, '0'],
    [A, '1'],
    [A, 'Ben'],
  ]);
});

test('a relay gets an event every two seconds, whichever room it is from, and none that is deleted meanwhile', async () => {
  const many = Array.from({ length: 200 }, (_, index) => said(index));
  const { clock, has, start, sent, sentAt } = setUp(many);
  has(B, ...many);
  void start();
  await clock.pass(HOUR / 60);
  expect(sentAt.length).toBeGreaterThan(20);
  // Newest go first, and 200 messages at two seconds take about 400 seconds. After one minute
  // message 0 is still last in line, so a deletion that arrives now must stop it.
  has(B, asksToDelete(annSk, many[0] as NostrEvent));
  await clock.pass(HOUR);
  expect(sent.map(([, text]) => text).toSorted()).toEqual(
    many
      .slice(1)
      .map(({ content }) => content)
      .toSorted(),
  );
  // The slice shifts by one, so `sentAt[index]` is the sending just before `at`.
  expect(Math.min(...sentAt.slice(1).map((at, index) => at - (sentAt[index] as number)))).toBe(2000);

  const pace = createReseedPace(clock);
  const times: number[] = [];
  const begin = clock.nowMs();
  // The calls reserve their times at once: A gets 0, 2000 and 4000, and B, counted apart, gets 0.
  for (const url of [A, A, A, B]) void pace(url).then(() => times.push(clock.nowMs() - begin));
  await clock.pass(10_000);
  expect(times).toEqual([0, 0, 2000, 4000]);
});

test('the archive does not wait forever for a relay that is gone', async () => {
  const { clock, run, sent, relay } = setUp(all.slice(0, 1));
  relay(B).isSilent = true;
  await run();
  // The silence of B still holds the message back after 29 days; after 31 days in all, A gets it
  // without B's answer.
  await clock.pass(29 * 24 * 3_600_000);
  await run();
  expect(sent).toEqual([]);
  await clock.pass(2 * 24 * 3_600_000);
  await run();
  expect(sent).toEqual([[A, '0']]);
});
