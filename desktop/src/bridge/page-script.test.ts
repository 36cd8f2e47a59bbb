/*
 * Tests the page's side of the bridge against a port that records what leaves the page and holds
 * back each answer until the test gives it. `happens` plays an event from the desktop process, and
 * `pending` holds the requests that wait. The tests cover the shape of the object, the switches,
 * the checks on values in both directions, the pairing, the order of attachment chunks, and a page
 * that replaces built-ins. Each call of `createPort` starts with an empty log and no listeners.
 */
import { expect, test, vi } from 'vitest';
import type { NoticeContent, QuendleDesktop } from '../../../lib/desktop-bridge.ts';
import { EMPTY_STATE } from '../../../lib/menu-commands.ts';
import type { BridgePort } from './bridge-port.ts';
import { createBridge } from './page-script.ts';

/**
 * The order counts, since the list is compared with `Object.keys`: a member added to the bridge
 * needs its name at the same place here.
 */
const MEMBERS = `onWirrelPairing titleBar onWindowState supportsShareArea shareAreaMode armShareArea shareAreaState
  shareAreaCheck platform openDeviceSettings screenAccess ownCaptureIds shareAreaAction supportsRedaction marksAction
  onMarksDrawing supportsCompositorMarks compositorMarksBegin compositorMarksPaint compositorMarksEnd onCompositorMark
  redactionBegin redactionState redactionAction onRedactionState onShareAreaState onShareAreaCheck setUnread notify
  clearRoomNotices clearNotice onOpenRoom setRoomMenuState onMenuCommand setCallActive setRelayContext relayState
  relayStart relayStop relaySetStartOnOpen relayRemoveKeys onRelayState updateState yarnelRoomWindowReady installUpdate
  onUpdateState beginAttachment writeAttachment closeAttachment closeAttachments`.split(/\s+/);

type Answer = (value: unknown) => void;

/** A port whose requests wait for the test's answer; `log` lists what left the page. */
function createPort(...switches: string[]) {
  const log: string[] = [];
  const pending: { answer: Answer; fail: Answer }[] = [];
  // Holds one listener for a channel; a second one for the same channel would replace the first.
  const listeners = new Map<string, (...args: unknown[]) => void>();
  // Arguments are logged as text: a `Uint8Array` of one 7 becomes '7', and a plain object becomes
  // '[object Object]'.
  const note = (channel: string, args: readonly unknown[]) =>
    log.push([channel.replace('desktop:', ''), ...args.map(String)].join(' '));
  const port: BridgePort = {
    platform: 'linux',
    switches,
    request(channel, ...args) {
      note(channel, args);
      // Requests are stored in the order in which they left, so index 0 is the oldest, whichever
      // attachment it belongs to.
      return new Promise((answer, fail) => pending.push({ answer, fail }));
    },
    send: (channel, ...args) => void note(channel, args),
    on(channel, listener) {
      listeners.set(channel, listener);
      return () => listeners.delete(channel);
    },
  };
  const happens = (channel: string, ...args: unknown[]) => listeners.get(channel)?.(...args);
  return { port, log, pending, happens };
}

const settled = () => new Promise((resolve) => setTimeout(resolve));

test('the page gets an object of 50 members, which it cannot change', async () => {
  const page = {};
  vi.stubGlobal('window', page);
  vi.stubGlobal('bridgePort', createPort().port);
  // Both stubs have to be in place before this import, because the module puts the bridge on
  // `window` while it loads.
  await import('./preload.ts');
  vi.unstubAllGlobals();
  const bridge = (page as { quendleDesktop: QuendleDesktop }).quendleDesktop;
  expect(Object.keys(bridge)).toEqual(MEMBERS);
  expect(Object.isFrozen(bridge)).toBe(true);
  // Both `Reflect` calls report a refusal as false instead of throwing, so one false covers
  // replacing and deleting.
  expect(Reflect.set(page, 'quendleDesktop', {}) || Reflect.deleteProperty(page, 'quendleDesktop')).toBe(false);
});

test('the switches of a window decide what it offers', () => {
  const offers = (...switches: string[]) => {
    const bridge = createBridge(createPort(...switches).port);
    return [bridge.shareAreaMode, bridge.supportsRedaction, bridge.supportsCompositorMarks, bridge.titleBar];
  };
  expect(offers()).toEqual([null, false, false, null]);
  expect(offers('--quendle-share-area=frame', '--quendle-title-bar=inset')).toEqual(['frame', true, false, 'inset']);
  expect(offers('--quendle-share-area=preview')).toEqual(['preview', false, true, null]);
  // Values that the bridge does not know count like a missing switch.
  expect(offers('--quendle-share-area=all', '--quendle-title-bar=none')).toEqual([null, false, false, null]);
});

test('values of the wrong kind never leave the page', async () => {
  const { port, log } = createPort();
  const bridge = createBridge(port);
  // 2 ** 53 is one above the largest safe integer and is dropped like the three other wrong
  // values. 1,000,001 leaves, as the page's side sets no lower limit of its own.
  for (const count of [-1, 1.5, 2 ** 53, '3', 1_000_001]) bridge.setUnread(count as number);
  for (const active of [1, null, true]) bridge.setCallActive(active as boolean);
  for (const state of [null, 'x', EMPTY_STATE]) bridge.setRoomMenuState(state as typeof EMPTY_STATE);
  bridge.clearNotice(7 as unknown as string);
  expect(await bridge.relaySetStartOnOpen('true' as unknown as boolean)).toBe(false);
  expect(log).toEqual(['unread 1000001', 'call-state true', 'room-menu-state [object Object]']);
});

test('listeners hear only events of the right form, until they are removed', () => {
  const { port, happens } = createPort();
  const bridge = createBridge(port);
  const heard: unknown[] = [];
  const hear = (value: unknown) => heard.push(value);
  const remove = bridge.onMenuCommand(hear);
  bridge.onMarksDrawing(hear);
  bridge.onWindowState(hear);
  // Here and in the next two loops the wrong forms come first and the right one last, so exactly
  // one value of each gets through.
  for (const command of [{}, 'find']) happens('desktop:menu-command', command);
  for (const drawing of ['yes', true]) happens('desktop:marks-drawing', drawing);
  for (const state of [null, { fullScreen: 1 }, { fullScreen: false }]) happens('desktop:window-state', state);
  remove();
  happens('desktop:menu-command', 'find');
  expect(heard).toEqual(['find', true, { fullScreen: false }]);
});

test('a relay pairing waits for the page, and goes to its latest listener once', () => {
  const { port, log, happens } = createPort();
  const bridge = createBridge(port);
  const pair = (fragment: unknown) => happens('desktop:pair-wirrel', fragment);
  const heard: string[] = [];
  // 'new' overwrites 'old' while no listener is set. The other three are malformed and must not
  // displace it: one has a slash, one is 8 + 4,089 = 4,097 characters long, and one is a number.
  for (const fragment of ['#wirrel=old', '#wirrel=new', '#wirrel=a/b', `#wirrel=${'a'.repeat(4089)}`, 5])
    pair(fragment);
  bridge.onWirrelPairing((fragment) => heard.push(`first ${fragment}`));
  bridge.onWirrelPairing((fragment) => heard.push(`second ${fragment}`));
  pair('#wirrel=later');
  expect(heard).toEqual(['first #wirrel=new', 'second #wirrel=later']);
  // Each listener announces itself once; handing over a fragment sends nothing.
  expect(log).toEqual(['pairing-ready', 'pairing-ready']);
});

test('chunks of one attachment leave one by one, and a close after them', async () => {
  const { port, log, pending } = createPort();
  const bridge = createBridge(port);
  const chunk = Uint8Array.of(7);
  const writes = [
    bridge.writeAttachment('a', chunk, false),
    bridge.writeAttachment('a', chunk, true),
    bridge.writeAttachment('b', chunk, true),
  ];
  void bridge.closeAttachment('a');
  const closed = bridge.closeAttachments();
  await settled();
  // The second chunk of 'a' is held back by the first, while 'b' leaves at once because streams do
  // not wait for each other.
  expect(log.splice(0)).toEqual(['attachment-write a 7 false', 'attachment-write b 7 true']);
  // A failed chunk gives false to its own caller, yet the next chunk of the stream still leaves.
  pending[0]?.fail(new Error('The desktop process failed'));
  await settled();
  expect(log.splice(0)).toEqual(['attachment-write a 7 true']);
  // Index 2 is the second chunk of 'a', as 'b' left before it. Its answer frees the close of 'a',
  // but closing all still waits for 'b'.
  pending[2]?.answer(true);
  await settled();
  expect(log.splice(0)).toEqual(['attachment-close a']);
  pending[1]?.answer(true);
  await closed;
  expect(log).toEqual(['attachment-close-all']);
  expect(await Promise.all(writes)).toEqual([false, true, true]);
});

test('a page that replaces the built-ins does not get hold of the port', async () => {
  const { port, pending } = createPort();
  const bridge = createBridge(port);
  const seen = new WeakSet<object>();
  // Bound before the built-ins are replaced, so that recording a value does not pass through a
  // spy.
  const add = seen.add.bind(seen);
  const restore: (() => void)[] = [];
  for (const prototype of [Array.prototype, Function.prototype, Map.prototype, Promise.prototype, RegExp.prototype]) {
    for (const key of Reflect.ownKeys(prototype)) {
      const original = Reflect.getOwnPropertyDescriptor(prototype, key);
      // Accessors have no `value` and are skipped, as are members that cannot be overwritten.
      if (typeof original?.value !== 'function' || !original.writable || key === 'constructor') continue;
      const spy = function (this: unknown, ...args: unknown[]) {
        // Index -1 stands for `this`. Counted loops are used while the spies are in place because
        // `for...of` over an array would itself call a replaced method.
        for (let at = -1; at < args.length; at++) {
          const value = at < 0 ? this : args[at];
          if (typeof value === 'object' && value !== null) add(value);
        }
        return Reflect.apply(original.value, this, args);
      };
      Reflect.defineProperty(prototype, key, { ...original, value: spy });
      // Writes by index, since `push` may already be a spy at this point.
      restore[restore.length] = () => Reflect.defineProperty(prototype, key, original);
    }
  }
  try {
    bridge.notify({} as NoticeContent);
    bridge.onOpenRoom(() => {});
    bridge.onWirrelPairing(() => {});
    const write = bridge.writeAttachment('a', new Uint8Array(), true);
    const start = bridge.relayStart();
    // Gives the write time to reach the port: it first awaits its predecessor, so its request is
    // not yet in `pending` when the call returns.
    for (let at = 0; at < 20; at++) await null;
    for (let at = 0; at < pending.length; at++) pending[at]?.answer(true);
    await Promise.all([write, start, bridge.closeAttachments()]);
  } finally {
    // Runs after a failure too, or the spies would stay in place for whatever runs next.
    for (let at = 0; at < restore.length; at++) restore[at]?.();
  }
  // The port's own `push` passes `pending` through a spy. Finding it proves that the spies record,
  // without which the next line would prove nothing.
  expect(seen.has(pending)).toBe(true);
  expect(seen.has(port)).toBe(false);
});
