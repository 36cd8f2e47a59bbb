import { type Clock, nowSeconds, type Seconds } from '../../../../lib/flow/clock.ts';
import type { NostrEvent } from '../../../../lib/nostr/event.ts';

/** Clocks of others differ by as much. */
export const AHEAD_SECONDS = 60;
/** What is dated further ahead never has its time. */
export const LONGEST_WAIT_SECONDS = 86_400;
const MOST_WAITING = 128;

/** What was signed by a clock that is ahead waits here. A restart forgets it, and relays give it again. */
export function createEarlyArrivals(clock: Clock) {
  const waiting = new Map<string, () => void>();
  return {
    has: (id: string) => waiting.has(id),
    /** Whether it is too early. */
    holdBack(wrap: NostrEvent, signedAt: Seconds, arrive: () => void): boolean {
      const seconds = signedAt - AHEAD_SECONDS - nowSeconds(clock);
      if (seconds <= 0 || seconds > LONGEST_WAIT_SECONDS) return false;
      if (waiting.size >= MOST_WAITING) return true;
      const stop = clock.later(() => {
        waiting.delete(wrap.id);
        arrive();
      }, seconds * 1000);
      waiting.set(wrap.id, stop);
      return true;
    },
    close() {
      for (const stop of waiting.values()) stop();
      waiting.clear();
    },
  };
}
