/*
 * Drives relay pools over scripted sockets and a clock that the tests move themselves, to check
 * when a relay is asked, dialled or left alone. A test subscribes, opens a socket, plays the relay
 * with `say` or `cut`, lets time pass, then counts requests or sockets. `latest()` is called anew
 * each time, because a redial or another pool brings a newer socket. Pools from `another` share
 * what one of them learned about a relay.
 */
import { expect, test, vi } from 'vitest';
import { A, B, CHAT, scriptedPool } from '../../testing/scripted-pool.ts';
import { nowSeconds } from '../flow/clock.ts';

const CHATS = [{ kinds: [CHAT] }];
const PAUSED = 'Writes paused: the relay asked this device to slow down';

test('a relay that asks this device to slow down is spared by the whole page', async () => {
  const { clock, pool, another, latest, event } = scriptedPool();
  pool.subscribe(CHATS, () => {});
  latest().open();
  latest().say('NOTICE', 'ERROR: too many concurrent REQs');
  expect(pool.health()).toMatchObject([{ state: 'connected', lastError: PAUSED }]);

  const other = another();
  other.subscribe(CHATS, () => {});
  // This socket has received no complaint itself, so only knowledge shared with the first pool can
  // hold its request back.
  latest().open();
  expect(latest().all('REQ')).toEqual([]);
  // During the pause a query resolves instead of failing, so a caller can tell only by `complete`
  // that events may be missing.
  await expect(other.query(A, CHATS)).resolves.toEqual({ events: [], complete: false });
  await expect(other.publish(event('hello'))).rejects.toMatchObject({
    name: 'NoRelayReachedError',
    message: `no relay could be reached in time (${A}: held: this relay asked this device to slow down)`,
  });
  await expect(other.publishQuietly(A, event('hello'))).rejects.toThrow('held: this relay');
  // a typing notice is outdated after the pause
  const typing = event('', undefined, 20_001);
  await expect(other.publish(typing)).resolves.toEqual({ held: true });
  // the sender of a guarded event has to know that it was sent
  const guarded = other.publishGuarded(typing, () => true);
  await expect(guarded).rejects.toThrow('every relay asked this device to slow down');
  expect(latest().sent).toEqual([]);

  await clock.pass(5_000);
  expect(latest().all('REQ')).toEqual([]); // the message "hello" is sent before the requests
  await clock.pass(2_000);
  expect(latest().all('REQ')).toHaveLength(1);
});

test.each([
  ['blocked: not for you', 'refused', [0, 0, 0]],
  ['auth-required: who are you?', 'authentication-required', [0, 0, 0]],
  ['error: shutting down', undefined, [15, 30, 60]],
  ['rate-limited: not so fast', 'refused', [5, 10, 20]],
])('after "%s" a relay is asked again only when that makes sense', async (reason, readEvidence, pauses) => {
  const { clock, pool, latest } = scriptedPool([A, B]);
  const ended = vi.fn();
  pool.subscribe(CHATS, () => {}, ended);
  for (const url of [A, B]) latest(url).open();
  latest(B).say('EOSE', latest(B).request);
  let asked = 1;
  for (const seconds of pauses) {
    latest().say('CLOSED', latest().request, reason);
    expect(ended).toHaveBeenCalledOnce(); // no answer can come any more
    expect(pool.health()[0]?.readEvidence).toBe(readEvidence);
    // One millisecond before the pause ends nothing may be sent, and the next one must bring the
    // request. After "error: shutting down" the count goes from 1 to 2 after 15 seconds, 3 after
    // another 30 and 4 after another 60. With pauses of 0 it stays at 1.
    await clock.pass(seconds * 1_000 - 1);
    expect(latest().all('REQ')).toHaveLength(asked);
    await clock.pass(1);
    if (seconds > 0) asked += 1;
    expect(latest().all('REQ')).toHaveLength(asked);
  }
  await clock.pass(600_000);
  pool.reconnect();
  latest().open();
  // Counts on the new socket, so 1 means that a reconnect asks even a relay whose refusal had
  // ended all requests.
  expect(latest().all('REQ')).toHaveLength(1);
});

test('a relay that did not answer is asked as soon as it is back, but gets a pause for a request that it alone leaves unanswered', async () => {
  const { clock, pool, latest } = scriptedPool();
  pool.subscribe(CHATS, () => {});
  latest().open();
  const asked = () => latest().all('REQ').length;
  await clock.pass(20_000 + 15_000 + 20_000); // now the request pauses for half a minute
  expect(asked()).toBe(8);
  await clock.pass(5_000);
  // This answers no request, but it breaks the silence: the ninth request follows within 5 seconds
  // instead of after the half minute.
  latest().say('NOTICE', 'good morning');
  await clock.pass(5_000);
  expect(asked()).toBe(9);

  // The relay now talks every second but still leaves the request open, so 45 seconds bring only
  // three more requests, from 9 to 12.
  for (let second = 0; second < 45; second++) {
    await clock.pass(1_000);
    latest().say('NOTICE', 'I am here');
  }
  expect(asked()).toBe(12);
  latest().cut();
  await clock.pass(2_500);
  latest().open();
  // A pause carried over from the old connection would leave this at 0.
  expect(asked()).toBe(1);
});

test('a connection on which the relay has fallen silent is detected and replaced', async () => {
  const { clock, pool, sockets, latest } = scriptedPool([A, B]);
  pool.subscribe(CHATS, () => {});
  for (const url of [A, B]) {
    latest(url).open();
    latest(url).say('EOSE', latest(url).request);
  }
  await pool.probe(); // the relay has just sent something
  expect(latest(A).all('REQ')).toHaveLength(1);

  await clock.pass(30_000);
  const probed = pool.probe();
  latest(B).say('CLOSED', latest(B).request, 'error: busy'); // any answer shows that the relay is alive
  // A alone stays silent for these 3 seconds, so only its connection is given up and dialled
  // again.
  await clock.pass(3_000);
  await probed;
  expect(pool.health()).toMatchObject([{ state: 'disconnected' }, { state: 'connected' }]);
  await clock.pass(2_500);
  expect(sockets.map(({ url }) => url)).toEqual([A, B, A]);
});

test('a relay is asked only once for the events that it holds', async () => {
  const readOnly = { url: B, read: false, write: true };
  const { clock, pool, latest, event } = scriptedPool([A, readOnly]);
  await expect(pool.query(B, CHATS)).rejects.toThrow('not a readable relay of this pool');
  await expect(pool.query(A, CHATS, 8_000, 0)).rejects.toThrow('invalid query event limit');

  const events = ['a', 'b', 'c', 'd'].map((text) => event(text));
  const ask = async (limit: number | undefined, ...last: unknown[]) => {
    const answer = pool.query(A, CHATS, 8_000, limit);
    if (latest().readyState === 0) latest().open();
    await clock.pass(0);
    const { request } = latest();
    // Keeps the first event's id but changes its content, so the two no longer match and the event
    // must be dropped.
    latest().say('EVENT', request, { ...events[0], content: 'forged' });
    for (const each of [...events, ...events]) latest().say('EVENT', request, each);
    if (last.length > 0) latest().say(last[0], request, ...last.slice(1));
    else await clock.pass(8_000);
    return answer;
  };
  // One forged event and two rounds of four make 9, so `sent` also counts forgeries and repeats,
  // which `events` leaves out.
  const sent = { count: 9, oldest: events[0]?.created_at };
  expect(await ask(undefined, 'EOSE')).toEqual({ events, complete: true, sent });
  expect(await ask(4, 'EOSE')).toEqual({ events, complete: true, sent });
  // The fourth distinct event exceeds this limit, which makes the answer incomplete despite the
  // `EOSE`. A limit of 4 is met exactly and still counts as complete.
  expect(await ask(3, 'EOSE')).toMatchObject({ events: events.slice(0, 3), complete: false });
  expect(await ask(undefined)).toEqual({ events, complete: false, sent });
  // The pool closed these four requests itself, including the one that timed out.
  expect(latest().all('CLOSE')).toHaveLength(4);
  expect(await ask(undefined, 'CLOSED', 'error: no')).toEqual({ events, complete: false, sent });
});

test('a relay that answers and hangs up is soon dialled by one pool alone, and rarely', async () => {
  const { clock, pool, another, sockets } = scriptedPool();
  for (const each of [pool, another(), another()]) each.subscribe(CHATS, () => {});
  const dialsInAMinute = async () => {
    const before = sockets.length;
    for (let time = 0; time < 600; time++) {
      for (const socket of sockets.filter(({ readyState }) => readyState === 0)) {
        socket.open();
        socket.say('EOSE', socket.request);
        socket.cut();
      }
      await clock.pass(100);
    }
    return sockets.length - before;
  };
  // the first dials have happened; three more follow, then one after 15 and one after 30 seconds
  expect([await dialsInAMinute(), await dialsInAMinute(), await dialsInAMinute()]).toEqual([5, 1, 1]);
  pool.reconnect();
  expect(sockets.at(-1)?.readyState).toBe(0);
});

test('after a correction of the time of day, no relay waits longer and no missed event stays hidden', async () => {
  const { clock, pool, sockets, latest } = scriptedPool();
  pool.subscribe([{ kinds: [CHAT], since: 1 }], () => {});
  latest().open();
  latest().say('EOSE', latest().request);
  await clock.pass(60_000);
  latest().cut();
  await clock.pass(2_500);
  latest().cut();
  clock.setBack(7_200_000);
  await clock.pass(2_500);
  // The third dial comes after 2.5 seconds as usual. A wait measured by the time of day would have
  // grown by the two hours of the correction.
  expect(sockets).toHaveLength(3);
  latest().open();
  // Since the `EOSE`, 60 + 2.5 + 2.5 = 65 seconds have passed, and 900 more are added as a margin.
  // Both are subtracted from the corrected time, because a date kept from the old clock would lie
  // more than an hour and a half in the future.
  expect(latest().all('REQ')[0]?.[2].since).toBe(nowSeconds(clock) - 65 - 900);
});

test('two pools do not dial a failing relay at the same time', async () => {
  const { clock, pool, another, sockets, latest } = scriptedPool();
  for (const each of [pool, another()]) each.subscribe(CHATS, () => {});
  for (const socket of [...sockets]) socket.cut();
  expect(pool.health()).toMatchObject([{ state: 'disconnected', lastError: 'Connection failed' }]);
  await clock.pass(6_000);
  // Two first dials and a single retry: the other pool holds back until that retry has succeeded.
  expect(sockets).toHaveLength(3);
  latest().open();
  latest().say('EOSE', latest().request);
  await clock.pass(5_000);
  expect(sockets).toHaveLength(4);
});
