import type { Event } from 'nostr-tools/core';
import type { Clock } from '../lib/flow/clock.ts';
import type { NostrEvent } from '../lib/nostr/event.ts';
import { EventStore } from './event-store.ts';
import { RelayClient, type RelayClientNeeds } from './relay-client.ts';
import { FrameCount, type RelayLimits } from './relay-limits.ts';
import { ScriptedSocket } from './scripted-socket.ts';

const DIAL_MS = 100;
/** One way. */
const WAY_MS = 40;
const HANG_UP_MS = 50;

/** The local relay without a network, on the clock of the test. With a door, each client has to sign in. */
export function createRelayOnClock(clock: Clock, limits?: RelayLimits, door?: RelayClientNeeds['door']) {
  const now = () => clock.nowMs() / 1000;
  const store = new EventStore(now);
  const lines = new Map<ScriptedSocket, RelayClient>();
  const notices: string[] = [];
  let dials = 0;
  let hangsUp = false;
  const spread = (event: Event) => {
    for (const client of lines.values()) client.deliver(event);
  };

  function end(socket: ScriptedSocket): void {
    if (lines.delete(socket)) socket.cut();
  }

  /** `frames` counts those of the address from which the line comes. */
  function openSocket(url: string, frames = new FrameCount(now())): ScriptedSocket {
    dials += 1;
    const socket = new ScriptedSocket(url);
    const [send, close] = [socket.send.bind(socket), socket.close.bind(socket)];
    const whileOpen = (run: () => void) => void clock.later(() => lines.has(socket) && run(), WAY_MS);
    const say = (...frame: unknown[]) => {
      if (frame[0] === 'NOTICE') notices.push(String(frame[1]));
      const text = JSON.stringify(frame);
      whileOpen(() => socket.sayText(text));
      if (hangsUp) clock.later(() => end(socket), WAY_MS + HANG_UP_MS);
    };
    socket.send = (text) => {
      send(text);
      whileOpen(() => lines.get(socket)?.receive(text));
    };
    socket.close = () => {
      close();
      lines.delete(socket);
    };
    clock.later(() => {
      if (socket.readyState !== 0) return;
      const { host } = new URL(url);
      const auth = door !== undefined;
      lines.set(socket, new RelayClient({ store, auth, door, limits, frames, now, send: say, spread, host }));
      socket.open();
    }, DIAL_MS);
    return socket;
  }

  return {
    openSocket,
    /** Takes in an event that another client has sent. */
    take(event: NostrEvent) {
      store.add(event as Event);
      spread(event as Event);
    },
    find: store.find.bind(store),
    lose(isLost: (event: Event) => boolean) {
      for (const [address, event] of store.events) if (isLost(event)) store.events.delete(address);
    },
    /** All its complaints, to any client. */
    notices: notices as readonly string[],
    /** All lines are lost at once. */
    cut() {
      for (const socket of [...lines.keys()]) end(socket);
    },
    /** From now on it ends each line soon after an answer, or no longer does. */
    hangUp(isOn: boolean) {
      hangsUp = isOn;
    },
    /** So many lines have been dialled. */
    get dials() {
      return dials;
    },
  };
}
