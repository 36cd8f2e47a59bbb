import { expect, test, vi } from 'vitest';
import { A, B, CHAT, scriptedPool } from '../../testing/scripted-pool.ts';
import { scriptedSockets } from '../../testing/scripted-socket.ts';
import { checkTorRelayUrl } from './tor-relay-url.ts';

const ONION = 'aoqqpp7tzyil4hlq3umoos6atft6jvrqtosq2xy53sdgiesvgg4bqead.onion';
const HOUR_MS = 3_600_000;

test('a paused pool sends no requests and dials no relay, and gets what it missed once', async () => {
  const { clock, pool, sockets, latest, event } = scriptedPool([A, B]);
  const heard: string[] = [];
  const onStoredEnd = vi.fn();
  pool.subscribe([{ kinds: [CHAT] }], ({ content }) => heard.push(content), onStoredEnd);
  latest(A).open();
  const before = event('before');
  latest(A).say('EVENT', latest(A).request, before);
  latest(A).say('EOSE', latest(A).request);
  await clock.pass(8_000);
  expect(onStoredEnd).toHaveBeenCalledOnce();
  const question = pool.query(A, [{ kinds: [1] }]);
  await clock.pass(0);

  pool.suspend();
  const dialled = sockets.length;
  expect(() => pool.resume()).toThrow('pool has not drained for resume');
  expect(() => pool.subscribe([{ kinds: [CHAT] }], () => {})).toThrow('pool is suspended');
  await expect(pool.publish(event('no'))).rejects.toThrow('pool is suspended');
  await pool.joinBackground();
  expect(await question).toEqual({ events: [], complete: false });
  latest(A).cut();
  await clock.pass(HOUR_MS);
  expect(sockets).toHaveLength(dialled);

  pool.resume();
  const meanwhile = [event('first'), event('second')];
  for (const url of [A, B]) {
    latest(url).open();
    for (const each of [before, ...meanwhile]) latest(url).say('EVENT', latest(url).request, each);
    latest(url).say('EOSE', latest(url).request);
  }
  expect(heard).toEqual(['before', 'first', 'second']);
});

test('a publication ends when the pool pauses, and is not sent later', async () => {
  const { clock, pool, sockets, latest, event } = scriptedPool([A, B]);
  const lost = pool.publish(event('hello')).catch((error) => error);
  latest(A).cut();
  pool.suspend();
  expect(await lost).toMatchObject({ name: 'NoRelayReachedError' });
  await pool.joinBackground();
  pool.resume();
  await clock.pass(60_000);
  expect(sockets.flatMap((socket) => socket.all('EVENT'))).toEqual([]);
});

test('a subscriber that already has the stored events does not wait beyond its own deadline', async () => {
  const { clock, pool } = scriptedPool();
  const [soon, never] = [vi.fn(), vi.fn()];
  const ask = (onEnd: () => void, history: { deadlineAt: number; loaded: boolean }) =>
    pool.subscribe([{ kinds: [CHAT] }], () => {}, onEnd, { history });
  ask(soon, { deadlineAt: clock.nowMs() + 2_000, loaded: false });
  ask(never, { deadlineAt: 0, loaded: true });
  expect(() => ask(never, { deadlineAt: -1, loaded: true })).toThrow('invalid subscription history deadline');
  await clock.pass(1_999);
  expect(soon).not.toHaveBeenCalled();
  await clock.pass(1);
  expect(soon).toHaveBeenCalledOnce();
  await clock.pass(10_000);
  expect(never).not.toHaveBeenCalled();
  pool.reconnect();
  await clock.pass(8_000);
  expect(never).toHaveBeenCalledOnce(); // this subscription was started anew
});

test('the owner starts each dial and request, and no frame leaves that the guard refuses', async () => {
  const waiting: (() => void)[] = [];
  const ownBackground = async <T>(task: () => Promise<T>): Promise<T> => {
    await new Promise<void>((resolve) => waiting.push(resolve));
    return task();
  };
  const frameGuard = (frame: string) => !frame.includes('secret');
  const { clock, pool, sockets, latest, event } = scriptedPool([A], { ownBackground, frameGuard });
  pool.subscribe([{ kinds: [CHAT] }], () => {});
  await clock.pass(0);
  expect(sockets).toHaveLength(0);
  waiting.shift()?.();
  await clock.pass(0);
  latest().open();
  expect(latest().all('REQ')).toHaveLength(1);

  for (const content of ['secret', 'hello']) void pool.publish(event(content)).catch(() => {});
  await clock.pass(0);
  expect(latest().all('EVENT')).toEqual([]);
  for (const start of waiting) start();
  await clock.pass(0);
  expect(latest().all('EVENT')).toMatchObject([['EVENT', { content: 'hello' }]]);
});

test('in the Tor network only onion services are dialled, each on its own connection and without authentication', async () => {
  const shared = { openSocket: vi.fn(scriptedSockets().openSocket), lastHeard: () => 0, condemnQuiet: () => {} };
  const profile = { profile: 'tor', sharedSockets: shared } as const;
  const { pool, sockets } = scriptedPool([`ws://${ONION}`], profile);
  pool.subscribe([{ kinds: [CHAT] }], () => {});
  expect(sockets.map(({ url }) => url)).toEqual([`ws://${ONION}/`]);
  expect(shared.openSocket).not.toHaveBeenCalled();
  const authentication = [{ url: `ws://${ONION}`, identity: null }];
  expect(() => pool.setAuthentication(authentication)).toThrow('Tor-only mode does not use relay authentication');
  expect(() => scriptedPool([`ws://${ONION}`], { ...profile, authentication })).toThrow(
    'start with a fresh local persona',
  );
  expect(() => pool.setRelays([A])).toThrow('Tor-only mode accepts exact v3 .onion hostnames only');
});

test.each([
  ['', 'relay URL is invalid'],
  [`https://${ONION}`, 'Tor-only relays must use ws:// or wss://'],
  [`ws://${ONION.slice(1)}`, 'Tor-only mode accepts exact v3 .onion hostnames only'],
  [`ws://e${ONION.slice(1)}`, 'invalid v3 onion service checksum'],
  [`ws://${ONION.replace('d.onion', 'e.onion')}`, 'invalid v3 onion service version'],
  [`ws://ann@${ONION}`, 'relay URLs cannot contain credentials or fragments'],
])('%s is no relay of the Tor network', (url, reason) => {
  expect(() => checkTorRelayUrl(url)).toThrow(reason);
  expect(checkTorRelayUrl(` ws://${ONION.toUpperCase()} `)).toBe(`ws://${ONION}/`);
});
