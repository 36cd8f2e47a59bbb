/*
 * Tests the room endpoint as several windows of one browser would use it, with the real foreground
 * code and played engines. `createBrowser` gives its windows common locks, one clock and a
 * changeable `world`; a test alters `world` to delay, hang or cut off the engine. Work runs inside
 * a dialog's life, and much of what is checked is what happens to the link when that life ends.
 */
import { expect, test } from 'vitest';
import type { EngineConfig, TovrelEngine } from '../../../../lib/device-link/engine.ts';
import type { LinkAnswer, LinkListener, LinkSocket } from '../../../../lib/device-link/ports.ts';
import { createLife } from '../../../../lib/flow/life.ts';
import { ANN, createLock } from '../../../../lib/mls/custody/custody-fixture.ts';
import { expectWarning } from '../../../../testing/expect-warning.ts';
import { createFakeClock } from '../../../../testing/fake-clock.ts';
import { createRoomEndpoint, type RoomLink } from './endpoint.ts';
import { createOperationForeground } from './foreground.ts';
import { cardOf, createGate, createLockIfFree, pairingCodeOf, pairRoute } from './link-fixture.ts';

const KEY = '03a107bff3ce10be1d70dd18e74bc09967e4d6309ba50d5f1ddc8664125531b8';
const RELAYS = ['wss://link.example/'];
const UNAVAILABLE = 'The dedicated room endpoint is unavailable in this foreground account.';
/**
 * A second account beside `ANN`, used to show that pairings are not shared between accounts.
 */
const BEN = 'b'.repeat(64);

const card = cardOf(KEY);

/** Windows of one browser, with engines that the test plays. */
function createBrowser() {
  const clock = createFakeClock();
  // Made once per browser and handed to every window, which is how one window notices that another
  // holds the link.
  const [lock, lockIfFree] = [createLock(), createLockIfFree()];
  // The engine below looks these up at the moment of each call, so a test may replace them after
  // its windows are open.
  const world = {
    isOnline: true,
    answer: async (): Promise<LinkAnswer> => ({ status: 200, body: Uint8Array.of(1) }),
    stop: async () => {},
    openSocket: async (_listener: LinkListener): Promise<LinkSocket> => ({ sendText() {}, disconnect() {} }),
  };
  const start = async (_config: EngineConfig): Promise<TovrelEngine> => ({
    pairRoute,
    removeRoute() {},
    request: () => world.answer(),
    openSocket: (_url, _route, listener) => world.openSocket(listener),
    stop: () => world.stop(),
  });

  // Each window has its own foreground and endpoint. The function it returns makes a fresh dialog
  // per call unless given one, and passes `isOnline` as a function so that a change counts for a
  // link already open.
  function openWindow() {
    const { run } = createOperationForeground();
    const endpoint = createRoomEndpoint({ lock, lockIfFree, clock, start });
    return <T>(work: (link: RoomLink) => Promise<T>, { dialog = createLife(), account = ANN } = {}) =>
      run(dialog, (operation) => work(endpoint.open(operation, account, () => world.isOnline)));
  }

  return { openWindow, world, clock, code: pairingCodeOf(KEY, clock) };
}

const ask = (link: RoomLink, routeId: string) =>
  link.request({ routeId, method: 'GET', path: '/', authorization: '', body: new Uint8Array() });

test('what was paired is found again by its account alone, in one window at a time', async () => {
  const { openWindow, world, code } = createBrowser();
  const [act, elsewhere] = [openWindow(), openWindow()];
  // The other window is tried from inside this work, because the link is held just until the work
  // ends.
  const paired = await act(async (link) => {
    await link.resume(RELAYS);
    const box = await link.pair(code);
    expect(await link.pairedBoxes()).toEqual([box]);
    await expect(elsewhere((other) => other.resume())).rejects.toThrow('open in another tab');
    await expect(elsewhere((other) => other.pairedBoxes())).rejects.toThrow('connected in another window');
    return box;
  });
  // Narrows the type as well: `value` can be read below once the state is known to be 'done'.
  if (paired.state !== 'done') throw new Error(paired.state);
  const { routeId } = paired.value;

  // Resumes without relays, so the pairing and what is needed to connect must come from what the
  // first window left behind.
  const found = await elsewhere(async (link) => {
    expect(await link.resume()).toEqual([paired.value]);
    expect(await ask(link, routeId)).toMatchObject({ status: 200 });
    return link.route(routeId);
  });
  expect(found).toEqual({ state: 'done', value: { routeId, card, cardSerial: 7n, cardVerifiedAt: 1n } });
  expect(await act((link) => link.pairedBoxes(), { account: BEN })).toEqual({ state: 'done', value: [] });

  // Listing the boxes still works when the account may not connect; resuming does not.
  world.isOnline = false;
  expect(await act((link) => link.pairedBoxes())).toEqual({ state: 'done', value: [paired.value] });
  await expect(act((link) => link.resume())).rejects.toThrow(UNAVAILABLE);
});

test('an answer that comes after its dialog has closed is wiped', async () => {
  const { openWindow, world, code } = createBrowser();
  const act = openWindow();
  const dialog = createLife();
  // `asked` reports that the request has reached the engine, and `answered` holds back its reply.
  // Closing the dialog between the two makes the reply late for certain.
  const [asked, answered] = [createGate<void>(), createGate<LinkAnswer>()];
  world.answer = () => {
    asked.open();
    return answered.passed;
  };
  const body = Uint8Array.of(1, 2, 3);
  const result = act(
    async (link) => {
      await link.resume(RELAYS);
      const { routeId } = await link.pair(code);
      return ask(link, routeId);
    },
    { dialog },
  );
  await asked.passed;
  void dialog.close();
  expect(await result).toEqual({ state: 'interrupted' });
  answered.open({ status: 200, body });
  // This is the very array the engine handed over, so 1, 2, 3 must turn into three zeros in place.
  // It is polled because the result was settled before the answer came.
  await expect.poll(() => body).toEqual(new Uint8Array(3));
});

test('a link that does not end stays with its window, which then opens none', async () => {
  expectWarning('Something did not end well');
  const { openWindow, world, clock } = createBrowser();
  const [act, elsewhere] = [openWindow(), openWindow()];
  const stopping = createGate<void>();
  // Reports that stopping has begun and then never settles. The clock may move on only after that
  // report, or the time would pass before anything waits on it.
  world.stop = () => {
    stopping.open();
    return new Promise(() => {});
  };
  const first = act((link) => link.resume(RELAYS));
  await stopping.passed;
  await clock.pass(60_000);
  expect(await first).toMatchObject({ state: 'done' });
  for (const use of [(link: RoomLink) => link.resume(), (link: RoomLink) => link.pairedBoxes()]) {
    await expect(act(use)).rejects.toThrow('close this page before reopening it');
  }
  // The other window meets a different refusal, as the first one has not let go of the lock.
  await expect(elsewhere((link) => link.resume())).rejects.toThrow('open in another tab');
});

test('a socket carries nothing more once its account may not connect, and closes with its dialog', async () => {
  const { openWindow, world, code } = createBrowser();
  const told: string[] = [];
  // Replaced when a socket opens, so the test can speak as the far side.
  let hear = (_text: string) => {};
  world.openSocket = async ({ onText }) => {
    hear = onText;
    return { sendText: (text) => told.push(`sent ${text}`), disconnect: () => told.push('disconnected') };
  };
  const listener = { onText: (text: string) => told.push(text), onClosed: (reason = '') => told.push(reason) };
  const closed = ['disconnected', 'Room connection closed.'];
  await openWindow()(async (link) => {
    await link.resume(RELAYS);
    const { eventUrl, routeId } = await link.pair(code);
    const open = () => link.openSocket(eventUrl, routeId, listener);
    const first = await open();
    hear('hello');
    first.sendText('hi');
    // `splice(0)` returns what was recorded and empties the list, so each later check sees new
    // entries alone.
    expect(told.splice(0)).toEqual(['hello', 'sent hi']);
    world.isOnline = false;
    hear('for another account');
    expect(() => first.sendText('of another account')).toThrow(UNAVAILABLE);
    // Neither text got through, and the two attempts together closed the socket just once.
    expect(told.splice(0)).toEqual(closed);

    world.isOnline = true;
    const second = await open();
    world.isOnline = false;
    // Here nothing was heard first: sending alone has to notice the change and close.
    expect(() => second.sendText('of another account')).toThrow(UNAVAILABLE);
    expect(told.splice(0)).toEqual(closed);
    world.isOnline = true;
    await open();
  });
  // The third socket was left open and online, so these entries come from the dialog's end.
  expect(told).toEqual(closed);
});
