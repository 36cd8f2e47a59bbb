import type { RelaySocket } from '../../../lib/nostr/relay-client.ts';
import { createFakeClock, settleQuickly } from '../../../testing/fake-clock.ts';
import { FrameCount, PUBLIC_RELAY } from '../../../testing/relay-limits.ts';
import { createRelayOnClock } from '../../../testing/relay-on-clock.ts';
import { createStorage } from '../conversation/outbox/outbox-fixture.ts';
import { RelayConnections } from './relay-connections.ts';

export const roomIdOf = (room: number): string => room.toString(16).padStart(64, '0');

export type Address = ReadonlyMap<string, FrameCount>;

/** Windows of the program on relays, which allow what widespread ones do, all on one clock. */
export function createNetwork(random: () => number, { limits = PUBLIC_RELAY, relays = 1 } = {}) {
  const clock = createFakeClock(undefined, settleQuickly);
  const relayAt = new Map(
    Array.from({ length: relays }, (_, index) => [`wss://${index}.example/`, createRelayOnClock(clock, limits)]),
  );
  /** `count`: the frames that have come from there lately. */
  const address = (count = 0): Address =>
    new Map([...relayAt.keys()].map((url) => [url, new FrameCount(clock.nowMs() / 1000, count)]));

  function openWindow(from = address()) {
    const sockets: RelaySocket[] = [];
    let isOpen = true;
    let shown: string | null = null;
    const connections = new RelayConnections(createStorage().settings, [...relayAt.keys()], {
      clock,
      random,
      shownRoom: () => shown,
      openSocket(url) {
        const relay = relayAt.get(url);
        if (!relay || !isOpen) throw new Error('nobody is there any more');
        const socket = relay.openSocket(url, from.get(url));
        sockets.push(socket);
        return socket;
      },
    });
    return {
      connections,
      show(room: number) {
        shown = roomIdOf(room);
      },
      /** As the system ends a program: it says nothing more. */
      end() {
        isOpen = false;
        for (const socket of sockets) socket.close();
      },
    };
  }

  return { clock, relays: [...relayAt.values()], address, openWindow };
}
