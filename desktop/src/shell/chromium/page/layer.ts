import { createJson } from '../json-with-bytes.ts';
import type { FromLayer, ToLayer } from '../layer-messages.ts';
import { startAccelerators } from './accelerators.ts';
import { startContextMenu } from './context-menu.ts';
import type { LayerPort } from './layer-port.ts';
import { startMenuBar } from './menu-bar.ts';
import { startNotices } from './notices.ts';
import { startOutsideLinks } from './outside-links.ts';
import { startPaintedParts } from './painted-parts.ts';
import { CONNECT, PORT } from './port-events.ts';
import { startPrivateFields } from './private-fields.ts';
import { startQuestions } from './questions.ts';
import { startWindowEvents } from './window-events.ts';

/**
 * The shell's script in every document: it runs before the page's scripts, in a world of its own, and alone can speak
 * with the desktop process.
 */

/** Put around this script by the desktop. */
declare const isMainWindow: boolean;
declare const platform: string;
/** The engine's binding, which exists in this world only. */
declare const quendleSend: (text: string) => void;
declare global {
  var quendleReceive: (text: string) => void;
}

/** All that the page's world may say. */
const FROM_PAGE: readonly FromLayer['is'][] = ['bridge', 'choosing', 'capture', 'outside'];

type Bytes = Uint8Array & { toBase64?(): string };
type FromBase64 = typeof Uint8Array & { fromBase64?(text: string): Uint8Array };

const json = createJson({
  write: (bytes: Bytes) => bytes.toBase64?.() ?? btoa(Array.from(bytes, (byte) => String.fromCharCode(byte)).join('')),
  read: (text) =>
    (Uint8Array as FromBase64).fromBase64?.(text) ?? Uint8Array.from(atob(text), (letter) => letter.charCodeAt(0)),
});

const listeners = new Map<string, ((message: never) => void)[]>();
const isTop = window.top === window;
const port: LayerPort = {
  send: (message) => quendleSend(json.write(message)),
  on(is, listener) {
    listeners.set(is, [...(listeners.get(is) ?? []), listener]);
  },
  main: isMainWindow && isTop,
  platform,
};

// the engine takes as long to open the page's databases as to fetch its scripts. The code that reads them hears of a failure
if (port.main && location.protocol === 'https:') indexedDB.databases().catch(() => {});

globalThis.quendleReceive = (text) => {
  const message = json.read(text) as ToLayer;
  for (const listener of listeners.get(message.is) ?? []) listener(message as never);
};

/** Hands the page's world its end of a channel, while no other script can listen yet. */
function connectPage(): void {
  removeEventListener(CONNECT, connectPage);
  const { port1: own, port2: page } = new MessageChannel();
  own.onmessage = ({ data }: MessageEvent<FromLayer>) => {
    if (FROM_PAGE.includes(data.is)) port.send(data);
  };
  port.on('answer', (message) => own.postMessage(message));
  port.on('event', (message) => own.postMessage(message));
  dispatchEvent(new MessageEvent(PORT, { ports: [page] }));
}

// not with `once`: while a window is being made the engine drops such listeners without calling them
addEventListener(CONNECT, connectPage);
startAccelerators(port);
startMenuBar(port);
startContextMenu(port);
startOutsideLinks(port);
startPrivateFields();
startPaintedParts(port);
if (isTop) startWindowEvents(port);
if (port.main) {
  startQuestions(port);
  startNotices(port);
}
