/*
 * Builds relay pools whose clock, sockets and randomness a test controls. The pools made by one
 * call share the clock, the backoff and the list of sockets, so what one pool learns about a
 * failing relay also holds for the next.
 */
import { onTestFinished } from 'vitest';
import { nowSeconds } from '../lib/flow/clock.ts';
import { signEvent } from '../lib/nostr/event.ts';
import type { RelayPoolNeeds } from '../lib/nostr/pool-needs.ts';
import { RelayBackoff } from '../lib/nostr/relay-backoff.ts';
import { RelayPool } from '../lib/nostr/relay-pool.ts';
import { createFakeClock } from './fake-clock.ts';
import { type ScriptedSocket, scriptedSockets } from './scripted-socket.ts';

export const [A, B, C] = ['wss://a.example/', 'wss://b.example/', 'wss://c.example/'] as const;
export const ann = new Uint8Array(32).fill(1);
export const CHAT = 1460;

/** A pool on a clock that the test moves. Nothing happens on its sockets but what the test makes happen. */
export function scriptedPool(relays: readonly unknown[] = [A], needs: Partial<RelayPoolNeeds> = {}) {
  const clock = createFakeClock();
  const { opened: sockets, openSocket } = scriptedSockets();
  const backoff = new RelayBackoff(clock);
  /** Opens another pool on the same page. */
  const another = () => {
    // The needs come last and so can replace any of these, even the clock; the returned clock and
    // sockets then no longer belong to the pool.
    const pool = new RelayPool(relays, { clock, openSocket, backoff, random: () => 0.5, ...needs });
    onTestFinished(() => pool.close());
    return pool;
  };
  // Reconnecting adds a socket with the same address, so the search runs from the end. It gives
  // undefined before the first one opens.
  const latest = (url: string = A) => sockets.findLast((socket) => socket.url === url) as ScriptedSocket;
  const event = (content: string, created_at = nowSeconds(clock), kind = CHAT) =>
    signEvent({ kind, created_at, tags: [], content }, ann);
  return { clock, pool: another(), another, backoff, sockets, latest, event };
}
