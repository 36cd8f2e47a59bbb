import type { BridgePort } from '../../../bridge/bridge-port.ts';
import type { FromLayer, ToLayer } from '../layer-messages.ts';
import { CONNECT, OPENED, PORT } from './port-events.ts';

/**
 * Runs in the page's own world before any of its scripts, in every document. It hands the program's preload script its
 * port. The page shares this world and may replace every built-in later, so what touches the port is bound right here.
 */

/** Put around this script by the desktop. */
declare const preload: (bridgePort: BridgePort) => void;
declare const switches: readonly string[];
declare const platform: string;

type Answer = { resolve(value: unknown): void; reject(error: Error): void };
type Send = (message: FromLayer) => void;

const uncurry = <This, Args extends unknown[], Result>(method: (this: This, ...args: Args) => Result) =>
  Function.prototype.call.bind(method) as (self: This, ...args: Args) => Result;
const listenTo = uncurry(EventTarget.prototype.addEventListener);
const dispatchTo = uncurry(EventTarget.prototype.dispatchEvent);
const postTo = uncurry(MessagePort.prototype.postMessage as (message: unknown) => void);
const startPort = uncurry(MessagePort.prototype.start);
const getter = <T, K extends keyof T & string>(prototype: T, name: K) =>
  uncurry(Object.getOwnPropertyDescriptor(prototype, name)?.get as (this: T) => T[K]);
const dataOf = getter(MessageEvent.prototype, 'data');
const portsOf = getter(MessageEvent.prototype, 'ports');
const { Event: PlainEvent, Promise: PlainPromise, Error: PlainError } = globalThis;

const answers = new Map<number, Answer>();
const listeners = new Map<string, Set<(...args: unknown[]) => void>>();
const waiting: FromLayer[] = [];
let calls = 0;
let send: Send = (message) => void waiting.push(message);

/** The layer answers before `dispatchEvent` returns, so no other script can take the port. */
function connect(): boolean {
  let port: MessagePort | undefined;
  const take = (event: Event) => {
    port = portsOf(event as MessageEvent)[0];
  };
  listenTo(window, PORT, take, { once: true });
  dispatchTo(window, new PlainEvent(CONNECT));
  if (!port) return false;
  const connected = port;
  listenTo(connected, 'message', (event) => receive(dataOf(event as MessageEvent)));
  startPort(connected);
  send = (message) => postTo(connected, message);
  for (const message of waiting.splice(0)) send(message);
  return true;
}

function receive(message: Extract<ToLayer, { is: 'answer' | 'event' }>): void {
  if (message.is === 'event') {
    for (const listener of [...(listeners.get(message.channel) ?? [])]) listener(...message.args);
    return;
  }
  const answer = answers.get(message.call);
  answers.delete(message.call);
  if (message.failed) answer?.reject(new PlainError('The desktop could not answer'));
  else answer?.resolve(message.value);
}

function ask(write: (call: number) => FromLayer): Promise<unknown> {
  const call = ++calls;
  return new PlainPromise((resolve, reject) => {
    answers.set(call, { resolve, reject });
    send(write(call));
  });
}

const bridgePort: BridgePort = {
  platform,
  switches,
  request: (channel, ...args) => ask((call) => ({ is: 'bridge', call, channel, args })),
  send: (channel, ...args) => send({ is: 'bridge', channel, args }),
  on(channel, listener) {
    const own = (...args: unknown[]) => listener(...args);
    listeners.set(channel, (listeners.get(channel) ?? new Set()).add(own));
    return () => void listeners.get(channel)?.delete(own);
  },
};

/** The page gets empty windows that it writes itself. Every other address is for the desktop to judge. */
function judgeWindows(): void {
  const open = window.open;
  window.open = (url?: string | URL, name?: string, features?: string): Window | null => {
    const address = url === undefined ? '' : String(url);
    const isOwn = address === '' || /^about:blank(#|$)/.test(address);
    if (!isOwn && !/^_(self|parent|top)$/i.test(name ?? '')) {
      send({ is: 'outside', url: URL.parse(address, document.baseURI)?.href ?? address });
      return null;
    }
    const opened = open.call(window, address, name, features);
    // the new window could not connect while it was being made, and the page may go on to write it at once
    if (isOwn && opened) dispatchTo(opened, new PlainEvent(OPENED));
    return opened;
  };
}

/** The person chooses in the engine's own list. The page gets the share once the desktop knows the choice and agrees. */
function judgeShares(): void {
  if (!globalThis.MediaDevices) return;
  const share = uncurry(MediaDevices.prototype.getDisplayMedia);
  MediaDevices.prototype.getDisplayMedia = async function (options) {
    const choosing = (on: boolean) => ask((call) => ({ is: 'choosing', call, on })).catch(() => {});
    await choosing(true);
    const stream = await share(this, options).finally(() => choosing(false));
    const source = stream.getVideoTracks()[0]?.getSettings().deviceId ?? '';
    if (await ask((call) => ({ is: 'capture', call, source })).catch(() => false)) return stream;
    for (const track of stream.getTracks()) track.stop();
    throw new DOMException('Permission denied', 'NotAllowedError');
  };
}

if (!connect()) listenTo(window, OPENED, connect, { once: true });
judgeWindows();
judgeShares();
if (window.top === window) preload(bridgePort); // frames have no bridge
