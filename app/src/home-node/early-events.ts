import { type Clock, nowSeconds, type Seconds } from '../../../lib/flow/clock.ts';
import { createDatedWork } from '../../../lib/flow/dated-work.ts';
import { LONGEST_WAIT_SECONDS } from '../../../lib/home-node/wrap.ts';
import type { NostrEvent } from '../../../lib/nostr/event.ts';

/** Holds questions and answers from clocks that are ahead, until their time has come. Relays pass on each only once. */
export type EarlyEvents = {
  /**
   * Whether the event comes too early by so many seconds, so that it waits here. Call this only for events that are valid except for
   * their time, or strangers could fill all places.
   */
  holdBack(event: NostrEvent, early: Seconds): boolean;
  close(): void;
};

const MOST_WAITING = 100;

export function holdEarlyEvents(clock: Clock, arrive: (event: NostrEvent) => void): EarlyEvents {
  const waiting = createDatedWork(clock, MOST_WAITING);
  return {
    holdBack(event, early) {
      if (early <= 0) return false;
      if (early <= LONGEST_WAIT_SECONDS) waiting.add(event.id, nowSeconds(clock) + early, () => arrive(event));
      return true;
    },
    close: waiting.close,
  };
}
