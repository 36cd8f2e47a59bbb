/*
 * Tests the card, relay, engine loading and browser link code with vitest. The link tests run the
 * real link, record store and socket adapter against a fake clock, an in-memory lock and an engine
 * that the test plays. Links from one `setUp` share a store and a set of held locks, so two of
 * them behave like two windows of one browser. The played engine notes the routes, secrets and
 * listeners it was given, and the tests compare these across restarts.
 */
import { expect, test } from 'vitest';
import { createFakeClock } from '../../testing/fake-clock.ts';
import { fromHex, toBase64, toBase64url, utf8 } from '../crypto/bytes.ts';
import { nowSeconds } from '../flow/clock.ts';
import type { LockIfFree } from '../flow/lock.ts';
import { tovrelCardEndpoint } from './card.ts';
import { createBrowserLink } from './device-link.ts';
import { type EngineConfig, engineStarter, type TovrelEngine } from './engine.ts';
import { linkRecordStore } from './link-record.ts';
import { openOverLink } from './link-socket.ts';
import type { LinkListener } from './ports.ts';
import { checkTovrelRelays } from './relays.ts';

const KEY = '03a107bff3ce10be1d70dd18e74bc09967e4d6309ba50d5f1ddc8664125531b8';
/**
 * 32 bytes are 256 bits. In base32, 51 letters carry 255 of them and a 52nd carries the last one,
 * which is 0 for this key, hence the final "a".
 */
const ADDRESS = 'ws://aoqqpp7tzyil4hlq3umoos6atft6jvrqtosq2xy53sdgiesvgg4a/events';
const ANN = 'a1'.repeat(32);
const RELAYS = ['wss://link.example/'];

/**
 * The shortest length that is accepted. The bytes after the key stay zero, which is enough because
 * the endpoint is read without checking the signature.
 */
const card = new Uint8Array(126);
card.set(utf8('TVT1'));
card[4] = 1;
card.set(fromHex(KEY), 5);

test('a card leads to the address of its server', () => {
  expect(tovrelCardEndpoint(card)).toBe(ADDRESS);
  // In turn: 125 bytes, which is one too few; 4097 bytes, which is one too many; a wrong first
  // letter; and a wrong version.
  for (const wrong of [card.slice(1), new Uint8Array(4097), card.with(0, 1), card.with(4, 2)]) {
    expect(() => tovrelCardEndpoint(wrong)).toThrow('Invalid Tovrel card.');
  }
});

test('the relays of a link are checked and listed once', () => {
  // Sixteen equal relays pass the limit and shrink to one. Seventeen equal ones fail below, so the
  // limit counts the list as given, before duplicates are dropped.
  expect(checkTovrelRelays(Array(16).fill('wss://A.example?x=1'))).toEqual(['wss://a.example/?x=1']);
  for (const list of [[], Array(17).fill('wss://a.example')]) {
    expect(() => checkTovrelRelays(list)).toThrow('Choose between one and sixteen Tovrel relays.');
  }
  for (const url of [
    'ws://a.example',
    'wss://me@a.example',
    'wss://a.example/#x',
    `wss://a.example/${'x'.repeat(2048)}`,
  ]) {
    expect(() => checkTovrelRelays([url])).toThrow('Tovrel relays must use wss:// without credentials or fragments.');
  }
});

test('an engine that could not be loaded is tried again, and loaded once', async () => {
  let loads = 0;
  const engine = {} as TovrelEngine;
  const start = engineStarter(async () => {
    // Only the first load fails. The starter must forget that failure, or the later starts would
    // get the same rejection.
    if (++loads === 1) throw new TypeError('404');
    return { default: async () => {}, TovrelEngine: { start: async () => engine } };
  });
  const config = {} as EngineConfig;
  await expect(start(config)).rejects.toThrow('has no link to home servers');
  // Both starts wait for one load, so the count ends at two: the failed load and the shared one.
  expect(await Promise.all([start(config), start(config)])).toEqual([engine, engine]);
  expect(loads).toBe(2);
});

/** Several windows of one browser, with engines that the test plays. */
function setUp() {
  const clock = createFakeClock();
  const held = new Set<string>();
  // Answers null without running the work when the name is held. The name is added before anything
  // is awaited, so two calls cannot both get it.
  const lockIfFree: LockIfFree = async (name, work) => {
    if (held.has(name)) return null;
    held.add(name);
    return work().finally(() => held.delete(name));
  };
  const faults = { stop: false };
  const started: { routes: string[]; secrets: number[]; listeners: LinkListener[]; stopped: boolean }[] = [];
  const start = async ({ routes, transportSeed }: EngineConfig): Promise<TovrelEngine> => {
    // The link wipes these arrays once the engine has started, so their byte sums are taken now.
    const secrets = [transportSeed, ...routes.map(({ pairedRouteSecret }) => pairedRouteSecret)];
    const own = {
      routes: routes.map(({ routeId }) => routeId),
      secrets: secrets.map((secret) => secret.reduce((sum, byte) => sum + byte, 0)),
      listeners: [] as LinkListener[],
      stopped: false,
    };
    started.push(own);
    return {
      async pairRoute({ routeId, serverCard }) {
        // Each pairing needs its own array, because the link wipes it after saving the route. Its
        // bytes sum to 32 × 2 = 64, which a later test looks for.
        const pairedRouteSecret = new Uint8Array(32).fill(2);
        // This serial is the greatest that the stored record accepts, so the tests also cover that
        // limit.
        return { routeId, card: serverCard, pairedRouteSecret, cardSerial: 2n ** 64n - 1n, cardVerifiedAt: 1n };
      },
      removeRoute() {},
      request: async ({ body }) => ({ status: 200, body }),
      async openSocket(_url, _routeId, listener) {
        own.listeners.push(listener);
        // Arrives before the caller has its socket, so the adapter has to keep it until the socket
        // is open.
        listener.onText('early');
        // Echoes what is sent.
        return { sendText: listener.onText, disconnect() {} };
      },
      stop() {
        own.stopped = true;
        if (faults.stop) throw new Error('The engine does not stop.');
      },
    };
  };
  const store = linkRecordStore((_name, work) => work());
  const open = () => createBrowserLink({ store, lockIfFree, clock, start });
  const code = (change: object = {}) => {
    const told = { v: 2, yarnel: KEY, secret: '07'.repeat(16), role: 'box', name: 'Home', card: toBase64(card) };
    // `change` is spread last, so a test can replace any field, the expiry included.
    return `yarnel:${toBase64url(utf8(JSON.stringify({ ...told, exp: nowSeconds(clock) + 600, ...change })))}`;
  };
  return { open, started, faults, code, clock, store };
}

test('one window at a time finds a paired server again, and only for its account', async () => {
  const { open, started, code } = setUp();
  const [first, second] = [open(), open()];
  // Nothing is stored yet and no relays are given. The failed attempt leaves no session behind, so
  // the same link can try again.
  await expect(first.resume(ANN)).rejects.toThrow('Choose your Tovrel relay before connecting Yarnel.');
  await expect(first.pair(code())).rejects.toThrow('Connect Yarnel first.');
  expect(await first.resume(ANN, RELAYS)).toEqual([]);
  for (const wrong of [code({ v: 1 }), code({ exp: 1 }), code({ card: 'AAAA' }), `${code()}=`]) {
    await expect(first.pair(wrong)).rejects.toThrow('Use a current Yarnel pairing code');
  }
  const box = await first.pair(code());
  expect(box.eventUrl).toBe(ADDRESS);
  await expect(second.resume(ANN)).rejects.toThrow('Yarnel is open in another tab.');
  // Reading the paired boxes does not need the link's lock, so it works while the first window
  // holds it.
  expect(await second.pairedBoxes(ANN)).toEqual([box]);
  await first.stop();
  expect(started[0]?.stopped).toBe(true);

  await expect(second.resume('b2'.repeat(32))).rejects.toThrow('belongs to another account');
  await expect(second.resume(ANN, ['wss://other.example'])).rejects.toThrow('Resume with the saved Tovrel relays.');
  expect(await second.resume(ANN)).toEqual([box]);
  // The second engine gets the same seed as the first, and the route secret comes back from
  // storage with its sum of 64.
  expect(started[1]).toMatchObject({ routes: [box.routeId], secrets: [started[0]?.secrets[0], 64] });

  await second.forget();
  await expect(first.resume(ANN)).rejects.toThrow('Choose your Tovrel relay');
});

test('stopping a link ends the connections over it', async () => {
  const { open, code, started } = setUp();
  const link = open();
  // Not awaited, so that `stop` is called while the link is still opening.
  const cancelled = link.resume(ANN, RELAYS);
  await Promise.all([expect(cancelled).rejects.toThrow('Yarnel connection cancelled.'), link.stop()]);
  await link.resume(ANN, RELAYS);
  const box = await link.pair(code());
  // Addresses are compared exactly, so one extra slash is refused.
  await expect(link.openSocket(`${ADDRESS}/`, box.routeId, {} as LinkListener)).rejects.toThrow(
    'not the paired Yarnel',
  );
  const socket = openOverLink(link, box)(ADDRESS);
  const told: unknown[] = [];
  socket.onmessage = ({ data }) => told.push(data);
  socket.onclose = ({ reason }) => told.push(reason);
  await new Promise<void>((resolve) => {
    socket.onopen = () => resolve();
  });
  socket.send('hello');
  await link.stop();
  // The engine still has its listener after the stop, but this text must not reach the socket.
  started.at(-1)?.listeners[0]?.onText('late');
  expect(told).toEqual(['early', 'hello', 'Yarnel connection closed.']);
  expect(() => socket.send('more')).toThrow('Yarnel is disconnected.');
  await expect(link.request({ ...box, method: 'GET', path: '/', authorization: '', body: card })).rejects.toThrow(
    'Connect Yarnel first.',
  );
});

test('a link whose engine failed to stop can be opened again', async () => {
  const { open, faults, started } = setUp();
  const link = open();
  await link.resume(ANN, RELAYS);
  faults.stop = true;
  // The engine's error reaches the caller, yet the lock is released. Otherwise the next `resume`
  // would find the link taken.
  await expect(link.stop()).rejects.toThrow('The engine does not stop.');
  faults.stop = false;
  await link.resume(ANN);
  expect(started).toHaveLength(2);
});
