import { onTestFinished } from 'vitest';
import { createFakeClock, settleQuickly } from '../../../testing/fake-clock.ts';
import { PUBLIC_RELAY } from '../../../testing/relay-limits.ts';
import { createRelayOnClock } from '../../../testing/relay-on-clock.ts';
import { type ScriptedSocket, scriptedSockets } from '../../../testing/scripted-socket.ts';
import type { Clock } from '../../flow/clock.ts';
import { RelayBackoff } from '../../nostr/relay-backoff.ts';
import type { OpenSocket } from '../../nostr/relay-client.ts';
import { SocketMultiplexer } from '../../nostr/shared-sockets.ts';
import { createBoardRelays, type KnownBoard } from './board-relays.ts';

export const [A, B] = ['wss://a.example/board/', 'wss://b.example/'] as const;

function openRelays(clock: Clock, openSocket: OpenSocket, addresses: readonly string[], board?: KnownBoard) {
  const backoff = new RelayBackoff(clock);
  const sharedSockets = new SocketMultiplexer({ clock, openSocket, backoff });
  const needs = { clock, random: () => 0.5, openSocket, backoff, sharedSockets, ...(board && { board }) };
  const relays = createBoardRelays(addresses, needs);
  onTestFinished(() => relays.close());
  return relays;
}

/** One relay that allows what widespread ones do, on the clock of the test. */
export function relayOnClock(board?: KnownBoard) {
  const clock = createFakeClock(undefined, settleQuickly);
  const relay = createRelayOnClock(clock, PUBLIC_RELAY);
  const relays = openRelays(clock, (url) => relay.openSocket(url), [A], board);

  /** Lets time pass until the work has ended, one way or the other. */
  async function settled<T>(work: Promise<T>): Promise<T> {
    let isOver = false;
    const end = () => {
      isOver = true;
    };
    work.then(end, end);
    while (!isOver) await clock.pass(20);
    return work;
  }

  return { clock, relay, relays, settled };
}

/** Relays that the test plays. */
export function scriptedRelays(addresses: readonly string[] = [A]) {
  const clock = createFakeClock();
  const { opened, openSocket } = scriptedSockets();
  const relays = openRelays(clock, openSocket, addresses);
  const latest = (address: string = A) =>
    opened.findLast(({ url }) => new URL(url).host === new URL(address).host) as ScriptedSocket;
  return { clock, relays, latest, opened };
}
