import { SimplePool } from 'nostr-tools/pool';
import { systemClock } from '../lib/flow/clock.ts';
import { checksOnThreads } from '../lib/nostr/checks-ahead.ts';
import type { Filter } from '../lib/nostr/event.ts';
import { RelayPool } from '../lib/nostr/relay-pool.ts';
import { type Reading, timeReading } from './timed-reading.ts';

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

async function read(name: keyof typeof readers, url: string, count: number): Promise<Reading> {
  let end = () => {};
  const reading = await timeReading(
    () =>
      new Promise<void>((resolve) => {
        let events = 0;
        end = readers[name](url, { kinds: [1], limit: count }, () => {
          events += 1;
          if (events === count) resolve();
        });
      }),
  );
  end();
  return reading;
}

Object.assign(globalThis, { read });
