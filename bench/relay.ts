import { once } from 'node:events';
import { setTimeout as pause } from 'node:timers/promises';
import { verifyEvent } from 'nostr-tools/pure';
import { WebSocket } from 'ws';
import type { Filter, NostrEvent } from '../lib/nostr/event.ts';
import { startRelay } from '../testing/relay.ts';
import { certificate } from '../testing/tls.ts';

/** People's relays are elsewhere. One on this computer answers sooner than the disk, and would reward who asks it first. */
const RELAY_AWAY_MS = 150;

export const startDistantRelay = () => startRelay({ answer: (_frame, send) => void setTimeout(send, RELAY_AWAY_MS) });

/** Some things the program asks for only when it has been quiet for a second. */
const SILENCE_MS = 1500;
const LOOK_MS = 50;

export async function untilSilent(relay: { readonly bytesSent: number }): Promise<void> {
  let [sent, at] = [relay.bytesSent, performance.now()];
  while (performance.now() - at < SILENCE_MS) {
    await pause(LOOK_MS);
    if (relay.bytesSent > sent) [sent, at] = [relay.bytesSent, performance.now()];
  }
}

/** A connection to a relay on this computer, without any program around it. */
export async function openSocket(url: string): Promise<WebSocket> {
  const socket = new WebSocket(url, { ca: certificate().cert });
  await once(socket, 'open');
  return socket;
}

/** Until the relay has them all. */
export async function publish(socket: WebSocket, events: readonly NostrEvent[]): Promise<void> {
  const missing = new Set(events.map(({ id }) => id));
  const taken = new Promise<void>((resolve, reject) => {
    socket.on('message', function take(data) {
      const [type, id, ok, reason] = JSON.parse(String(data));
      if (type !== 'OK' || !missing.delete(id)) return;
      if (ok && missing.size > 0) return;
      socket.off('message', take);
      if (ok) resolve();
      else reject(new Error(`The relay refused a message: ${reason}`));
    });
  });
  for (const event of events) socket.send(JSON.stringify(['EVENT', event]));
  await taken;
}

/** Asks the relay for so many events and checks them. Gives the milliseconds. */
export function fetchAndCheck(socket: WebSocket, filters: readonly Filter[], count: number): Promise<number> {
  return new Promise((resolve, reject) => {
    const begun = performance.now();
    let checked = 0;
    socket.on('message', function take(data) {
      const [type, question, event] = JSON.parse(String(data));
      if (question !== 'all') return;
      if (type === 'EVENT' && verifyEvent(event)) checked++;
      if (type !== 'EOSE') return;
      socket.off('message', take);
      socket.send(JSON.stringify(['CLOSE', 'all']));
      if (checked === count) resolve(performance.now() - begun);
      else reject(new Error(`The relay gave ${checked} good messages of ${count}.`));
    });
    socket.send(JSON.stringify(['REQ', 'all', ...filters]));
  });
}
