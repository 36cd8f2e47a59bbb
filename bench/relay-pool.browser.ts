import { SimplePool } from 'nostr-tools/pool';
import { systemClock } from '../lib/flow/clock.ts';
import { checksOnThreads } from '../lib/nostr/checks-ahead.ts';
import type { Filter } from '../lib/nostr/event.ts';
import { RelayPool } from '../lib/nostr/relay-pool.ts';

const checksAhead = checksOnThreads(systemClock);

/** Asks the relay, and calls back with each event that was checked. Gives the end. */
type Reader = (url: string, filter: Filter, onEvent: () => void) => () => void;

export const readers = {
  quendle(url, filter, onEvent) {
    const pool = new RelayPool([url], {
      clock: systemClock,
      checksAhead,
      random: Math.random,
      openSocket: (address) => new WebSocket(address),
    });
    pool.subscribe([filter], onEvent);
    return () => pool.close();
  },
  nostrTools(url, filter, onEvent) {
    const pool = new SimplePool();
    pool.subscribe([url], filter as never, { onevent: onEvent });
    return () => pool.destroy();
  },
} satisfies Record<string, Reader>;

export type Reading = {
  /** From the question to the last event. */
  readonly milliseconds: number;
  /** The longest time in which the page could not have answered a click. */
  readonly longestBusy: number;
};

async function read(name: keyof typeof readers, url: string, count: number): Promise<Reading> {
  let [beatAt, longestBusy, running, events] = [performance.now(), 0, true, 0];
  const beat = () => {
    const now = performance.now();
    longestBusy = Math.max(longestBusy, now - beatAt);
    beatAt = now;
    if (running) setTimeout(beat);
  };
  beat();
  const startedAt = performance.now();
  const end = await new Promise<() => void>((resolve) => {
    const stop = readers[name](url, { kinds: [1], limit: count }, () => {
      events += 1;
      if (events === count) resolve(stop);
    });
  });
  const milliseconds = performance.now() - startedAt;
  running = false;
  end();
  return { milliseconds, longestBusy };
}

Object.assign(globalThis, { read });
