/*
 * Checks how a pool of relays reads, publishes and recovers when relays are busy, silent, cut off
 * or dishonest. The first test dials a real server under a fake clock and the last one runs a real
 * relay on the system clock. Those in between use scripted sockets, where the test plays the
 * relay: it opens a connection, answers the current request with `say`, or ends it with `cut`.
 * There the order of calls is the scenario, and time moves only when the test moves the clock.
 * Each test builds its own pool, so no state passes from one to the next.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { createFakeClock } from '../../testing/fake-clock.ts';
import { startRelay } from '../../testing/relay.ts';
import { A, ann, B, C, CHAT, scriptedPool } from '../../testing/scripted-pool.ts';
import { nowSeconds, systemClock } from '../flow/clock.ts';
import { signEvent } from './event.ts';
import { RelayPool } from './relay-pool.ts';
import { resubscribeDelay } from './standing-request.ts';

test('a relay that is too busy to accept connections is left alone for a while', async () => {
  const server = createServer();
  server.on('upgrade', (_, stream) => {
    stream.on('error', () => {}); // the refused client hangs up
    stream.end('HTTP/1.1 429 No\r\n\r\n');
  });
  // Port 0 lets the system choose a free port, so the address can only be built once the server
  // listens.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  onTestFinished(() => void server.close());
  const clock = createFakeClock();
  const url = `ws://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const openSocket = vi.fn((to: string) => new WebSocket(to));
  // A fixed random value keeps the waiting time the same in each run, so the exact limits below
  // can hold.
  const pool = new RelayPool([url], { clock, random: () => 0.5, openSocket });
  onTestFinished(() => pool.close());
  // The subscription is what makes the pool dial: it finds no open connection and asks the link to
  // connect.
  pool.subscribe([{ kinds: [CHAT] }], () => {});
  // The refusal travels over a real socket, so this waits in real time. Moving the fake clock
  // earlier could let the pause begin too late for the counts below.
  await expect.poll(() => pool.health()[0]?.state).not.toBe('connecting');
  await clock.pass(4000);
  expect(openSocket).toHaveBeenCalledOnce();
  await clock.pass(10_000);
  expect(openSocket).toHaveBeenCalledTimes(2);
});

test('after a lost connection the relay is asked for what was missed, and no event comes twice', async () => {
  const { clock, pool, latest, event } = scriptedPool();
  const heard: string[] = [];
  let ends = 0;
  // 2,592,000 seconds are 30 days.
  const monthAgo = nowSeconds(clock) - 2_592_000;
  const chat = { kinds: [CHAT], since: monthAgo, limit: 500 };
  const wraps = { kinds: [1059], since: monthAgo };
  pool.subscribe(
    [chat, wraps],
    ({ content }) => heard.push(content),
    () => ends++,
  );
  latest().open();
  const [before, during] = [event('before'), event('during')];
  // The end of the stored events arrives at this moment, so the next request may start from here,
  // less an overlap of 900 seconds.
  const caughtUp = nowSeconds(clock);
  latest().say('EVENT', latest().request, before);
  latest().say('EOSE', latest().request);
  latest().cut();
  expect(pool.connected).toBe(false);

  await clock.pass(2_500);
  latest().open();
  // wraps are dated back on purpose, and new chat messages may carry an old date
  expect(latest().all('REQ')[0]?.slice(2)).toEqual([{ ...chat, since: caughtUp - 900 }, wraps, { ...chat, limit: 0 }]);
  // The overlap brings this event a second time, and it must not reach the subscriber again.
  latest().say('EVENT', latest().request, before);
  latest().say('EVENT', latest().request, during);
  latest().say('EOSE', latest().request);
  // Its date lies far before `caughtUp - 900`, so the narrowed filter would not match it. The
  // added copy of the chat filter with `limit: 0` has the old `since` and lets it through.
  latest().say('EVENT', latest().request, event('written offline long ago', monthAgo + 1));
  expect(heard).toEqual(['before', 'during', 'written offline long ago']);
  // The second stored end belongs to the catch-up and is not reported to the subscriber again.
  expect(ends).toBe(1);

  await clock.pass(15_000);
  latest().cut();
  await clock.pass(2_500);
  latest().open();
  latest().say('EOSE', latest().request);
  latest().say('EVENT', latest().request, event('new')); // this event must not cancel the complete request that is due later
  await clock.pass(900_000);
  expect(latest().all('REQ')).toHaveLength(1);
  // Together with the 900 seconds above this makes 1,350. By then the filters have been sent once
  // more in their original form, with `since` a month back, to find what a narrowed request would
  // miss.
  await clock.pass(450_000); // each room has its own time for this
  expect(latest().all('REQ').at(-1)?.slice(2)).toEqual([chat, wraps]);
});

test('a relay that comes back sends what it may have received since its own last whole answer', async () => {
  const { clock, pool, latest, event } = scriptedPool([A, B]);
  const [start, hour] = [nowSeconds(clock), 3600];
  const chat = { kinds: [CHAT], since: start - 720 * hour, limit: 500 };
  const live = { ...chat, limit: 0 };
  const asked = (url: string) => latest(url).all('REQ')[0]?.slice(2);
  const onStoredEnd = vi.fn();
  // `newSince` gives one value per filter. The first filter may start an hour before the last
  // whole answer; undefined leaves the second as it is.
  pool.subscribe([chat, live], () => {}, onStoredEnd, { newSince: (askedAt) => [askedAt - hour, undefined] });
  const answer = (url: string, isWhole: boolean) => {
    latest(url).open();
    // with so many events, the relay may have more
    for (let count = 0; count < 100; count++)
      latest(url).say('EVENT', latest(url).request, event(`${count}`, start - 9));
    // Without this message the answer counts as broken off, however many events came before it.
    if (isWhole) latest(url).say('EOSE', latest(url).request);
  };
  answer(A, true);
  answer(B, false);
  for (const hours of [8, 16]) {
    for (const url of [A, B]) latest(url).cut();
    await clock.sleep(8 * hour * 1000);
    await clock.pass(5000);
    latest(A).open();
    // In the first round the last whole answer dates from `start`, so `since` is `start` minus one
    // hour. In the second it dates from about eight hours later, which gives `start` plus seven
    // hours. A precision of -2 allows a difference of less than 50 seconds, which covers the few
    // seconds spent on reconnecting.
    expect(asked(A)).toEqual([{ ...chat, since: expect.closeTo(start + (hours - 8) * hour - hour, -2) }, live]);
    latest(A).say('EOSE', latest(A).request);
  }
  // the other one was cut off in the middle of its answer
  latest(B).open();
  expect(asked(B)).toEqual([chat, live]);

  // what is new does not say that the relay had no more before
  pool.reconnect();
  for (const url of [A, B]) {
    latest(url).open();
    latest(url).say('EOSE', latest(url).request);
  }
  await clock.pass(100);
  // The hundred events all carry `start - 9`, so the chat filter is only known to be complete from
  // there, even after a later answer that ended properly. The second filter asks for no stored
  // events and keeps its own `since`.
  expect(onStoredEnd).toHaveBeenLastCalledWith([start - 9, chat.since], true);
});

test('a request with too many filters travels as several, and is answered when all of them are', () => {
  const { pool, latest, event } = scriptedPool();
  const heard: string[] = [];
  let ends = 0;
  const filters = Array.from({ length: 14 }, (_, index) => ({ kinds: [CHAT + index] }));
  const end = pool.subscribe(
    filters,
    ({ content }) => heard.push(content),
    () => ends++,
  );
  latest().open();
  const [first, second] = latest().all('REQ') as [string[], string[]];
  // At most ten filters go into one request, so 14 are split into ten and four, in their original
  // order.
  expect([first.slice(2), second.slice(2)]).toEqual([filters.slice(0, 10), filters.slice(10)]);
  latest().say('EOSE', first[1]);
  expect(ends).toBe(0);
  latest().say('EVENT', second[1], event('hello', undefined, CHAT + 13));
  latest().say('EOSE', second[1]);
  expect([heard, ends]).toEqual([['hello'], 1]);
  end();
  expect(latest().all('CLOSE')).toHaveLength(2);
});

test('a forged copy, or an event that was not requested, does not hide the real one', () => {
  const { pool, latest, event } = scriptedPool([A, B]);
  const heard: unknown[] = [];
  pool.subscribe([{ kinds: [CHAT] }], ({ content }, source) => heard.push([content, source]));
  for (const url of [A, B]) latest(url).open();
  const real = event('real');
  // The copy keeps the id and signature of the real event. If ids were remembered before the
  // check, this would make the pool drop the real one as a duplicate.
  latest(A).say('EVENT', latest(A).request, { ...real, content: 'forged' });
  // This one is properly signed but has kind 1, which the filter did not ask for. A valid
  // signature alone is not enough.
  latest(A).say('EVENT', latest(A).request, signEvent({ ...real, kind: 1 }, ann));
  latest(B).say('EVENT', latest(B).request, real);
  // By now the event has come from B, so the copy from A is a repeat and `heard` names B alone.
  latest(A).say('EVENT', latest(A).request, real);
  expect(heard).toEqual([['real', B]]);
});

test('a subscriber waits at most eight seconds for a silent relay, which is asked again and again', async () => {
  const { clock, pool, latest } = scriptedPool([A, B]);
  const onStoredEnd = vi.fn();
  pool.subscribe([{ kinds: [CHAT] }], () => {}, onStoredEnd);
  for (const url of [A, B]) latest(url).open();
  latest(A).say('EOSE', latest(A).request);
  await clock.pass(7_999);
  expect(onStoredEnd).not.toHaveBeenCalled();
  await clock.pass(1);
  // With B still silent there is no date from which nothing is missing, hence undefined, and false
  // because not all relays have answered.
  expect(onStoredEnd.mock.calls).toEqual([[undefined, false]]);

  // 20 seconds have passed since the start. The next step of 15 seconds brings just one more
  // request.
  await clock.pass(12_000);
  expect(latest(B).all('REQ')).toHaveLength(4);
  await clock.pass(15_000);
  expect(latest(B).all('REQ')).toHaveLength(5);
  latest(B).say('EOSE', latest(B).request);
  await clock.pass(600_000);
  expect(latest(B).all('REQ')).toHaveLength(5);
  // now both relays have said what they hold
  expect(onStoredEnd.mock.calls).toEqual([
    [undefined, false],
    [[0], true],
  ]);
  // The wait doubles from 15 seconds and stays at 300 from the sixth failure on, where doubling
  // would give 480.
  expect([1, 2, 3, 4, 5, 6, 7].map((failures) => resubscribeDelay(failures, 0.5) / 1000)).toEqual([
    15, 30, 60, 120, 240, 300, 300,
  ]);
});

test('a person waits two seconds for a relay that is away, once most have answered, and what is missing is told as late as ever', async () => {
  const { clock, pool, another, latest } = scriptedPool([A, B, C]);
  const ask = (asked = pool) => {
    const heard: string[] = [];
    const end = () => heard.push('end');
    asked.subscribe([{ kinds: [CHAT] }], () => {}, end, { onMostAnswered: () => heard.push('most') });
    return heard;
  };
  const answer = (url: string) => latest(url).say('EOSE', latest(url).request);
  const first = ask();
  latest(A).open();
  answer(A);
  await clock.pass(5_000);
  expect(first).toEqual([]); // one of three may hide something
  latest(B).open();
  await clock.pass(2_000);
  expect(first).toEqual([]); // it is there, and slow
  // Two of three have now answered, and C has been away for seven seconds, longer than the two it
  // is granted, so nothing is left to wait for.
  answer(B);
  expect(first).toEqual(['most']);
  // This completes eight seconds, the limit for the stored end, which the earlier call does not
  // bring forward.
  await clock.pass(1_000);
  expect(first).toEqual(['most', 'end']);

  const next = ask(another());
  for (const url of [A, B]) {
    latest(url).open();
    answer(url);
  }
  expect(next).toEqual(['most']); // the page knows that the third one is away
});

test('a person does not wait for a relay that takes the request and says nothing, and it still counts when it speaks', async () => {
  const { clock, pool, latest, event } = scriptedPool([A, B, C]);
  const ask = () => {
    const heard: unknown[] = [];
    const [onStoredEnd, onMostAnswered] = [(since: unknown) => heard.push(since), () => heard.push('most')];
    pool.subscribe([{ kinds: [CHAT] }], ({ content }) => heard.push(content), onStoredEnd, { onMostAnswered });
    return heard;
  };
  const silent = ask();
  for (const url of [A, B, C]) latest(url).open();
  latest(A).say('EOSE', latest(A).request);
  await clock.pass(4_000);
  expect(silent).toEqual([]); // one of three may hide something
  latest(B).say('EOSE', latest(B).request);
  expect(silent).toEqual(['most']);
  await clock.pass(4_000);
  expect(silent).toEqual(['most', undefined]);
  latest(C).say('EVENT', latest(C).request, event('late'));
  latest(C).say('EOSE', latest(C).request);
  await clock.pass(0);
  expect(silent).toEqual(['most', undefined, 'late', [0]]);

  const slow = ask();
  for (const url of [A, B]) latest(url).say('EOSE', latest(url).request);
  await clock.pass(2_500);
  // A sign of life at 2.5 seconds extends the wait for C. At 5 seconds it has been quiet for only
  // 2.5, and at 5.5 for three, which is when the subscriber is told.
  latest(C).say('EVENT', latest(C).request, event('first'));
  await clock.pass(2_500);
  expect(slow).toEqual(['first']);
  await clock.pass(500);
  expect(slow).toEqual(['first', 'most']);
});

test('a pool says since when nothing is missing, for the relays that were reached', async () => {
  const { clock, pool, latest, event } = scriptedPool([A, B, C]);
  const onStoredEnd = vi.fn();
  const filters = [
    { kinds: [CHAT], since: 1000, limit: 500 },
    { kinds: [7], since: 1000, limit: 500 },
  ];
  pool.subscribe(filters, () => {}, onStoredEnd);
  for (const url of [A, B]) latest(url).open();
  // one relay returns at most a hundred events at once, and both have the same ones
  for (let second = 5000; second > 4850; second--) {
    const said = event('hello', second);
    latest(A).say('EVENT', latest(A).request, said);
    if (second > 4900) latest(B).say('EVENT', latest(B).request, said);
  }
  latest(A).say('EOSE', latest(A).request);
  // B is cut off before it ends its answer, so its hundred events do not yet count as all it
  // holds.
  latest(B).cut();
  await clock.pass(8000);
  expect(onStoredEnd.mock.calls).toEqual([[undefined, false]]);

  await clock.pass(20_000);
  latest(B).open();
  latest(B).say('EOSE', latest(B).request);
  await clock.pass(0);
  // A went back to 4851 and B only to 4901, so the later date is the one from which both are
  // covered. No event of kind 7 came, so that filter is covered from its own `since`, 1000.
  expect(onStoredEnd.mock.calls).toEqual([
    [undefined, false],
    [[4901, 1000], false], // the third one has never been reached
  ]);
});

test('an event leaves during the call, and it is enough when the first relay accepts it', async () => {
  const { clock, pool, latest, event } = scriptedPool([A, B]);
  pool.subscribe([{ kinds: [CHAT] }], () => {});
  latest(A).open();
  const hello = event('hello');
  const twice = [pool.publish(hello), pool.publish(hello)];
  // Nothing has been awaited since `publish`, so both messages were sent during the calls
  // themselves. One OK then settles both promises, as it names the event by its id.
  expect(latest(A).all('EVENT')).toHaveLength(2);
  latest(A).say('OK', hello.id, true, '');
  await Promise.all(twice);

  latest(B).open(); // the slower relay gets the event too
  await clock.pass(0);
  expect(latest(B).all('EVENT')).toHaveLength(2);
  latest(B).say('OK', hello.id, true, '');
  await pool.settled();
});

test('when one relay refuses and the other is silent, both reasons are told', async () => {
  const { clock, pool, latest, event } = scriptedPool([A, B]);
  const refused = event('refused');
  // The handler is attached at once, because the promise rejects while the test is still moving
  // the clock. It also turns the error into a value to compare.
  const failure = pool.publish(refused).catch((error) => error);
  for (const url of [A, B]) latest(url).open();
  await clock.pass(0);
  latest(A).say('OK', refused.id, false, 'blocked: no');
  for (let second = 0; second < 25; second++) {
    await clock.pass(1_000);
    // A `readyState` of 0 means still connecting. Opening each new socket keeps B reachable, so
    // its reason is a timeout and not a failed connection.
    if (latest(B).readyState === 0) latest(B).open();
  }
  expect(await failure).toMatchObject({
    name: 'EventRejectedError',
    message: `every relay rejected the event (${A}: blocked: no; ${B}: publish timed out)`,
    mayBeOut: true,
  });
});

test.each([
  ['silence and a refusal', true],
  ['a refusal alone', false],
])('whether a relay may have the event after %s: %s', async (_, mayBeOut) => {
  const { clock, pool, latest, event } = scriptedPool();
  const hello = event('hello');
  const failure = pool.publish(hello).catch((error) => error);
  latest().open();
  await clock.pass(0);
  // The connection is lost after the event has left and before any answer. The later refusal
  // speaks for the second attempt only, so the relay may still have the event from the first.
  if (mayBeOut) {
    latest().cut();
    await clock.pass(3_000);
    latest().open();
    await clock.pass(0);
  }
  latest().say('OK', hello.id, false, 'blocked: no');
  expect(await failure).toMatchObject({ name: 'EventRejectedError', mayBeOut });
});

test('without a network a publication ends after 20 seconds, and one begun before it comes back arrives', async () => {
  const { clock, pool, latest, event } = scriptedPool();
  const lost = pool.publish(event('lost')).catch((error) => error);
  for (let second = 0; second < 20; second++) {
    // Each attempt to connect fails, so the event never leaves and the error differs from that of
    // a refusal.
    if (latest().readyState === 0) latest().cut();
    await clock.pass(1_000);
  }
  expect(await lost).toMatchObject({
    name: 'NoRelayReachedError',
    message: `no relay could be reached in time (${A}: connection failure: connection failed)`,
  });

  const sent = event('sent');
  const arrives = pool.publish(sent);
  // The publication starts while the relay is away. `reconnect` forgets the failures and opens new
  // connections, over which the running publication is tried again.
  latest().cut();
  pool.reconnect();
  await clock.pass(0);
  latest().open();
  await clock.pass(0);
  latest().say('OK', sent.id, true, '');
  await arrives;
});

test('a connection on which no answer comes is replaced, and the message is sent again', async () => {
  const { clock, pool, sockets, latest, event } = scriptedPool();
  pool.subscribe([{ kinds: [CHAT] }], () => {});
  latest().open();
  latest().say('EOSE', latest().request);
  await clock.pass(60_000);
  const hello = event('hello');
  const arrives = pool.publish(hello);
  // The relay has been quiet for a minute and leaves the event unanswered. Within 4.4 seconds the
  // pool opens a second socket, which must carry both the subscription and the event.
  await clock.pass(4_400);
  expect(sockets).toHaveLength(2);
  latest().open();
  await clock.pass(0);
  expect(latest().all('REQ')).toHaveLength(1);
  latest().say('OK', hello.id, true, '');
  await arrives;
});

test('listeners hear when the first relay is reached and when the last is lost', () => {
  const { pool, latest } = scriptedPool([A, B]);
  const heard: boolean[] = [];
  pool.onConnection(() => heard.push(pool.connected));
  pool.subscribe([{ kinds: [CHAT] }], () => {});
  for (const url of [A, B]) latest(url).open();
  expect(pool.health().map(({ state }) => state)).toEqual(['connected', 'connected']);
  latest(A).cut();
  latest(B).cut();
  // The opening of B and the loss of A leave `connected` as it was, so neither is announced.
  expect(heard).toEqual([true, false]);
  expect(pool.health().map(({ state }) => state)).toEqual(['disconnected', 'disconnected']);
  pool.close();
  // Closing discards the connections but keeps the list of relays, so both are still reported.
  expect(pool.health().map(({ state }) => state)).toEqual(['closed', 'closed']);
});

test('people on a real relay hear each other again after its restart', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'quendle-pool-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  // Both relay processes use this file, so what the first one stored is still there after the
  // restart.
  const file = join(folder, 'events');
  const first = await startRelay({ file });
  const connect = () => {
    const openSocket = (url: string) => new WebSocket(url);
    const pool = new RelayPool([first.url], { clock: systemClock, openSocket, random: Math.random });
    onTestFinished(() => pool.close());
    return pool;
  };
  const say = (content: string, created_at: number) => signEvent({ kind: CHAT, created_at, tags: [], content }, ann);

  const [writer, reader] = [connect(), connect()];
  const heard: string[] = [];
  await writer.publish(say('before', 1));
  // Waiting for the stored end makes sure that the reader is subscribed, and has been answered,
  // before the relay goes away.
  await new Promise<void>((resolve) => {
    reader.subscribe(
      [{ kinds: [CHAT] }],
      ({ content }) => heard.push(content),
      () => resolve(),
    );
  });
  await first.close();
  // This is not awaited yet, since it can only succeed once the second relay is up.
  const meanwhile = writer.publish(say('while it was away', 2));
  // The pools know only the first address, so the new relay must take the same port.
  const second = await startRelay({ file, port: Number(new URL(first.url).port) });
  onTestFinished(second.close);
  await meanwhile;
  await writer.publish(say('after', 3));
  await expect.poll(() => heard.length).toBe(3);
  // The order of arrival is left open. Three entries that form a set of three also show that none
  // came twice.
  expect(new Set(heard)).toEqual(new Set(['before', 'while it was away', 'after']));
});
