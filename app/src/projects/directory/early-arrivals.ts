import { type Clock, nowSeconds, type Seconds } from '../../../../lib/flow/clock.ts';
import { createDatedWork } from '../../../../lib/flow/dated-work.ts';
import type { NostrEvent } from '../../../../lib/nostr/event.ts';

/** Clocks of others differ by as much. */
export const AHEAD_SECONDS = 60;
/** What is dated further ahead never has its time. */
export const LONGEST_WAIT_SECONDS = 86_400;
const MOST_WAITING = 128;

/** Holds what a clock that is ahead has signed. A restart forgets it, and relays give it again. */
export function createEarlyArrivals(clock: Clock) {
  const waiting = createDatedWork(clock, MOST_WAITING);
  return {
    has: waiting.has,
    /** Whether it is too early. */
    holdBack(wrap: NostrEvent, signedAt: Seconds, arrive: () => void): boolean {
      const date = signedAt - AHEAD_SECONDS;
      const seconds = date - nowSeconds(clock);
      if (seconds <= 0 || seconds > LONGEST_WAIT_SECONDS) return false;
      waiting.add(wrap.id, date, arrive);
      return true;
    },
    close: waiting.close,
  };
}
