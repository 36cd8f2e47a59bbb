/*
 * Checks which events a bounded read returns and when it counts as complete, then when deletion
 * requests are sent and how their answers are classed. Waiting runs on a fake clock: a test starts
 * the work, moves the clock past the pauses and only then awaits the result. Most reads go through
 * a small fake pool over an event store, while the forgery test uses the real relay pool.
 */
import type { Event } from 'nostr-tools/core';
import { expect, test } from 'vitest';
import { EventStore } from '../../testing/event-store.ts';
import { createFakeClock, settleQuickly } from '../../testing/fake-clock.ts';
import { createRelayOnClock } from '../../testing/relay-on-clock.ts';
import { publicKeyOf } from '../crypto/nostr-keys.ts';
import { createLife } from '../flow/life.ts';
import { type Filter, type NostrEvent, signEvent } from '../nostr/event.ts';
import { RelayFailure } from '../nostr/relay-client.ts';
import { RelayPool } from '../nostr/relay-pool.ts';
import { createBoundedReader } from './bounded-reader.ts';
import { createDeletionWriter } from './deletion-writer.ts';

const RELAY = 'wss://relay.example/';
const OTHER = 'wss://other.example/';
const annSk = new Uint8Array(32).fill(1);
const byAnn: Filter = { authors: [publicKeyOf(annSk)], kinds: [1460] };
const said = (index: number, created_at: number, kind = 1460) =>
  signEvent({ kind, created_at, tags: [], content: `${index}` }, annSk);

/** A relay that never returns more than this many events at once. */
function setUp(events: readonly NostrEvent[], cap = 20) {
  const clock = createFakeClock();
  const store = new EventStore(() => 0);
  for (const event of events) store.add(event as Event);
  const relay = { isSilent: false, extra: [] as NostrEvent[], answers: 0 };
  const { signal } = createLife();
  const reader = createBoundedReader({
    clock,
    signal,
    pool: {
      async query(_url, filters) {
        relay.answers++;
        if (relay.isSilent) return { events: [], complete: false };
        const found = store.find(filters as unknown as Parameters<EventStore['find']>[0]).slice(0, cap) as NostrEvent[];
        // The extra events are added after the store has applied the filter and the cap, so only
        // the reader's own filter can keep them out.
        return { events: [...found, ...relay.extra], complete: true };
      },
    },
  });
  async function read() {
    const reading = reader.read(RELAY, byAnn);
    // The clock must move before the promise is awaited, because the reader's pauses end only as
    // this clock passes. The 120 seconds cover both pauses, 5 and 15 seconds.
    await clock.pass(120_000);
    return reading;
  }
  return { clock, relay, read };
}

test('all events of a relay are read, however few it returns at once', async () => {
  // At 20 events a page, 65 events take at least four pages. Each page is far below the requested
  // limit of 500, so a short page with new events must not end the read.
  const events = Array.from({ length: 65 }, (_, index) => said(index, 1000 + Math.floor(index / 3)));
  const { relay, read } = setUp(events);
  // the relay returns an event that was not requested, so that it is deleted
  relay.extra.push(said(0, 1000, 0));
  const { events: found, isComplete } = await read();
  // Ids are sorted on both sides because the reader orders events of the same second by id, not by
  // index. The next check covers the order by time.
  expect([found.map(({ id }) => id).sort(), isComplete]).toEqual([events.map(({ id }) => id).sort(), true]);
  expect(found.map(({ created_at }) => created_at)).toEqual(events.map(({ created_at }) => created_at));
});

test('when one second has more events than a relay returns at once, the answer counts as incomplete', async () => {
  const burst = Array.from({ length: 30 }, (_, index) => said(index, 1000));
  const { read } = setUp([...burst, said(30, 999), said(31, 998)]);
  const { events, isComplete } = await read();
  // Asked again for second 1000, the relay repeats the same 20 events. A full page with nothing
  // new marks the read as incomplete, but it still goes on to the two older events: 20 + 2 = 22.
  expect([events.length, isComplete]).toEqual([22, false]);
});

test('a relay cannot return another event under a requested id, so that it is deleted', async () => {
  const clock = createFakeClock(undefined, settleQuickly);
  const relay = createRelayOnClock(clock);
  const [own, other, profile] = [said(1, 1000), said(2, 1001), said(3, 1002, 0)];
  // The forged event has Ann's key and a requested kind, so it passes the reader's filter. Only
  // its id, taken from her profile event, gives it away.
  for (const event of [own, { ...other, id: profile.id }]) relay.take(event);
  const pool = new RelayPool([RELAY], { clock, random: () => 0.5, openSocket: relay.openSocket });
  const reading = createBoundedReader({ pool, clock, signal: createLife().signal }).read(RELAY, byAnn);
  await clock.pass(60_000);
  expect(await reading).toEqual({ events: [own], isComplete: true });
});

test('a silent relay is asked again, and counts as unread', async () => {
  const { clock, relay, read } = setUp([said(1, 1000)]);
  relay.isSilent = true;
  // Attempts fall at 0, 5 and 20 seconds, so the relay is back in time for the third.
  clock.later(() => {
    relay.isSilent = false;
  }, 10_000);
  expect(await read()).toMatchObject({ events: [{ created_at: 1000 }], isComplete: true });
  relay.isSilent = true;
  // This time all three attempts fail, which gives an empty, incomplete result instead of a
  // rejection.
  expect(await read()).toEqual({ events: [], isComplete: false });
});

test('requests to delete wait for a relay that asked for a pause, and for each other', async () => {
  const clock = createFakeClock();
  const sent: string[] = [];
  const [paused, refusal] = [
    new RelayFailure('refused', 'rate-limited: slow down'),
    new RelayFailure('refused', 'blocked: not here'),
  ];
  const failures: RelayFailure[] = [];
  const writer = createDeletionWriter({
    clock,
    signal: createLife().signal,
    pool: {
      async publishQuietly(url, { content }) {
        if (url === OTHER) throw new RelayFailure('connect-failed');
        sent.push(`${content} at ${(clock.steadyMs() - start) / 1000}`);
        const failure = failures.shift();
        if (failure) throw failure;
      },
    },
  });
  const start = clock.steadyMs();
  failures.push(paused);
  const answers = ['a', 'b'].map((name) =>
    writer.publish([RELAY, OTHER], signEvent({ kind: 5, created_at: 1, tags: [], content: name }, annSk)),
  );
  // The unreachable relay is tried for `a` at 0, 5, 20 and 80 seconds and then given up, so `b`
  // ends as unsent at 81 without an attempt.
  await clock.pass(180_000);
  const statuses = async () => (await Promise.all(answers)).map((each) => each.map(({ status }) => status));
  expect(await statuses()).toEqual([
    ['accepted', 'unsent'],
    ['accepted', 'unsent'],
  ]);
  // The rate limit delays `a` by 5 seconds, and `b` follows one second after `a` is accepted.
  expect(sent).toEqual(['a at 0', 'a at 5', 'b at 6']);

  failures.push(refusal);
  answers.push(writer.publish([RELAY], said(1, 1, 5)));
  // A plain refusal is final and not retried, so two seconds cover the one-second wait for the
  // turn.
  await clock.pass(2000);
  expect((await answers[2])?.[0]).toEqual({ relay: RELAY, status: 'refused', detail: 'blocked: not here' });
  // The wrong kind throws at once, before any promise exists, so the call is wrapped in a
  // function.
  expect(() => writer.publish([RELAY], said(1, 1))).toThrow('Only requests to delete are sent this way.');
});
