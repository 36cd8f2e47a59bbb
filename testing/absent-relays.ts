import type { Clock } from '../lib/flow/clock.ts';
import type { Filter, NostrEvent } from '../lib/nostr/event.ts';
import { RelayPool } from '../lib/nostr/relay-pool.ts';
import type { FakeClock } from './fake-clock.ts';
import { createRelayOnClock } from './relay-on-clock.ts';
import { ScriptedSocket } from './scripted-socket.ts';

const URLS = ['wss://a.example/', 'wss://b.example/', 'wss://c.example/'];

export type AbsentRelay = ReturnType<typeof createRelay>;

function createRelay(clock: FakeClock, url: string, mostAtOnce: number) {
  return {
    url,
    mostAtOnce,
    isAway: false,
    /** When a device looked for messages without reaching this relay. */
    missedAt: 0,
    arrivals: new Map<string, number>(),
    bytesSent: 0,
    ...createRelayOnClock(clock),
  };
}

/** Relays that come and go. One of them returns at most a hundred events at once. */
export function createAbsentRelays(clock: FakeClock) {
  const relays = URLS.map((url, index) => createRelay(clock, url, index === 0 ? 100 : 500));

  function openSocket(url: string): ScriptedSocket {
    const relay = relays.find((each) => each.url === url) as AbsentRelay;
    if (relay.isAway) {
      const socket = new ScriptedSocket(url);
      clock.later(() => socket.cut(), 100);
      return socket;
    }
    const socket = relay.openSocket(url);
    const { send, sayText } = socket;
    socket.send = (text) => {
      const [type, id, ...filters] = JSON.parse(text);
      if (type !== 'REQ') return send(text);
      const capped = filters.map((filter: Filter) => ({
        ...filter,
        limit: Math.min(filter.limit ?? 500, relay.mostAtOnce),
      }));
      send(JSON.stringify([type, id, ...capped]));
    };
    socket.sayText = (text: string) => {
      relay.bytesSent += text.length;
      sayText.call(socket, text);
    };
    return socket;
  }

  return {
    relays,
    /** The device's own clock may be wrong. */
    connect: (random: () => number, own: Clock = clock) => new RelayPool(URLS, { clock: own, random, openSocket }),
    bring(event: NostrEvent, to: readonly AbsentRelay[]) {
      for (const relay of to) {
        relay.take(event);
        relay.arrivals.set(event.id, clock.nowMs());
      }
    },
  };
}
