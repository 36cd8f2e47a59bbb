/*
 * Tests how receipts are classified and how links to a witness start, time out, pause and close. A
 * fake engine stands behind the real connection, and a fake clock makes long waits pass at once.
 * Each test replaces single functions of the shared `world` to hold up or break one stage, then
 * checks the count of running engines to see that no link is left over.
 */
import { expect, test } from 'vitest';
import { createNodeKey } from '../../../testing/box.ts';
import { createFakeClock } from '../../../testing/fake-clock.ts';
import { fromBase64url, toBase64, toBase64url, toHex, utf8 } from '../../crypto/bytes.ts';
import type { EngineConfig, TovrelEngine } from '../../device-link/engine.ts';
import type { LinkAnswer } from '../../device-link/ports.ts';
import { nowSeconds } from '../../flow/clock.ts';
import { ANN } from './custody-fixture.ts';
import { createPersonaConnection } from './persona-connection.ts';
import { parseWitnessReceipt } from './witness-client.ts';

const RELAYS = ['wss://relay.example/'];
/**
 * A length the client accepts; 0 and 257 bytes are refused further down.
 */
const request = new Uint8Array(98);
const always = () => true;

const receipt = (outcome: number, length = 170) => {
  const body = new Uint8Array(length);
  // `receipt(2)` starts with the bytes 1 and 2, and the rest stays zero.
  body.set([1, outcome]);
  return body;
};

// A receipt counts only when status and outcome agree: 200 with 0, 409 with 1, 410 with 2. One
// byte too few makes it unavailable, and 403 means refused only with the flag set.
test.each([
  ['receipt', 200, receipt(0)],
  ['receipt', 409, receipt(1)],
  ['receipt', 410, receipt(2)],
  ['unavailable', 200, receipt(1)],
  ['unavailable', 410, receipt(2, 169)],
  ['unavailable', 500, receipt(0)],
  ['unavailable', 403, receipt(0)],
  ['refused', 403, receipt(0), true],
] as readonly [string, number, Uint8Array, boolean?][])(
  '%s: status %i',
  (type, status, body, witnessRefused = false) => {
    expect(parseWitnessReceipt({ status, body, witnessRefused }).type).toBe(type);
  },
);

function setUp() {
  const clock = createFakeClock();
  const node = createNodeKey(new Uint8Array(32).fill(7));
  const card = fromBase64url(node.signCard(nowSeconds(clock), 1).card);
  const world = {
    configs: [] as EngineConfig[],
    running: 0,
    answer: async (): Promise<LinkAnswer> => ({ status: 200, body: receipt(0) }),
    starts: async () => {},
    paired: async () => {},
    stops: async () => {},
  };
  const start = async (config: EngineConfig) => {
    // The seed is copied because the connection wipes its own once the start has settled; the
    // record would otherwise show zeros.
    world.configs.push({ ...config, transportSeed: config.transportSeed.slice() });
    // Counted before the wait, so an engine stuck in starting shows as running.
    world.running++;
    await world.starts();
    return {
      request: () => world.answer(),
      async pairRoute({ routeId, serverCard }) {
        await world.paired();
        const pairedRouteSecret = new Uint8Array(32).fill(5);
        return { routeId, card: serverCard, pairedRouteSecret, cardSerial: 1n, cardVerifiedAt: 2n };
      },
      async stop() {
        await world.stops();
        // Reached only if `stops` succeeds, so an engine that fails to stop stays counted.
        world.running--;
      },
    } as Partial<TovrelEngine> as TovrelEngine;
  };
  const told = { v: 2, yarnel: toHex(node.bytes), secret: '0'.repeat(32), role: 'box', name: 'Home' };
  // Valid for 60 seconds on the fake clock.
  const code = { ...told, exp: nowSeconds(clock) + 60, card: toBase64(card) };
  const seed = new Uint8Array(32).fill(9);
  const connection = createPersonaConnection(start, clock);
  const pair = (current = always) =>
    connection.pair({
      persona: ANN,
      writerSeed: seed,
      code: `yarnel:${toBase64url(utf8(JSON.stringify(code)))}`,
      relayUrls: RELAYS,
      current,
    });
  return { clock, world, connection, pair, seed, card };
}

test('a witness is paired, and reached by what was kept of that', async () => {
  const { clock, world, connection, pair, seed, card } = setUp();
  const route = await pair();
  // The secret of 32 bytes of 5 is kept as hex, and the bigint 2 as a decimal string.
  expect(route).toMatchObject({ card: toHex(card), pairedRouteSecret: '05'.repeat(32), cardVerifiedAt: '2' });
  // Pairing closes its own link before it returns.
  expect(world.running).toBe(0);

  const way = await connection.channels(ANN, seed, route, always);
  // The first configuration belonged to pairing, the second to this channel. The kept serial has
  // become a bigint again.
  expect(world.configs[1]).toMatchObject({ transportSeed: seed, relayUrls: RELAYS, routes: [{ cardSerial: 1n }] });
  expect((await way?.read(request))?.type).toBe('receipt');
  for (const length of [0, 257]) await expect(way?.read(new Uint8Array(length))).rejects.toThrow('request size');

  world.answer = () => new Promise(() => {});
  // The expectation is attached before the clock moves, so the rejection finds a handler.
  const late = expect(way?.advance(request)).rejects.toThrow('in time');
  await clock.pass(20_000);
  await late;
  await way?.close();
  expect(world.running).toBe(0);
  // Without a route there is no witness to reach, and no link is opened.
  expect(await connection.channels(ANN, seed, null, always)).toBeNull();
});

test('a pause ends every link, and what was under way gives nothing', async () => {
  const { world, connection, pair, seed } = setUp();
  const route = await pair();
  const way = await connection.channels(ANN, seed, route, always);
  let finish = () => {};
  world.paired = () => new Promise((resolve) => (finish = resolve));
  const pairing = pair();
  // One engine serves the open channel, the other is held up in pairing.
  await expect.poll(() => world.running).toBe(2);

  // Not awaited yet, so that `resume` meets links that are still closing.
  const paused = connection.pause();
  expect(() => connection.resume()).toThrow('still stopping');
  finish();
  // The route did arrive, but the pause had ended the link's time, so it is not handed out.
  expect(await pairing).toBeNull();
  await paused;
  expect(world.running).toBe(0);
  await expect(way?.read(request)).rejects.toThrow('unavailable');
  expect(await connection.channels(ANN, seed, route, always)).toBeNull();
  connection.resume();
  expect(await connection.channels(ANN, seed, route, always)).not.toBeNull();
});

test('a link that finds no relay holds no caller up, and ends when it opens after all', async () => {
  const { clock, world, connection, pair, seed } = setUp();
  const route = await pair();
  let comes = () => {};
  world.starts = () => new Promise((resolve) => (comes = resolve));
  const way = expect(connection.channels(ANN, seed, route, always)).rejects.toThrow('did not start in time');
  // Exactly the longest wait for a link.
  await clock.pass(60_000);
  await way;
  await connection.pause();
  // Possible because the timed-out link no longer counts as open, though its engine has yet to
  // start.
  connection.resume();
  // The engine opens too late for its caller and is stopped at once.
  comes();
  await expect.poll(() => world.running).toBe(0);
  // One for pairing and one for the late link; resuming opened none.
  expect(world.configs).toHaveLength(2);
});

test('a link that does not end is said, and no other is opened beside it', async () => {
  const { world, connection, pair, seed } = setUp();
  await connection.channels(ANN, seed, await pair(), always);
  // Replaced after pairing, whose own link had to stop normally.
  world.stops = async () => {
    throw new Error('stuck');
  };
  await expect(connection.pause()).rejects.toThrow('stuck');
  // The failed stop is remembered, so resuming stays barred for this connection.
  expect(() => connection.resume()).toThrow('Close this page before reopening it.');
});
