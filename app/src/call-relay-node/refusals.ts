import { type Clock, pause } from '../../../lib/flow/clock.ts';
import type { Life } from '../../../lib/flow/life.ts';
import { createTimer } from '../../../lib/flow/timer.ts';

/** Asks a node again that refuses this device, because the node's owner may not have named the device there yet. */
export type Refusals = {
  /** The device has just heard of a relay, or needs one for a call: its retries begin anew. */
  restart(): void;
  refused(): void;
  /** The wait before a call asks again by itself, in place of the retry in the background. `retries`: how many it has made. */
  beforeRetry(retries: number): Promise<void>;
};

const RETRIES_MS = [3000, 10_000, 30_000];
const RETRY_FOR_MS = 60_000;

export function createRefusals(life: Life, clock: Clock, askAgain: () => void): Refusals {
  const retry = createTimer(clock, askAgain);
  let since = Number.NEGATIVE_INFINITY;
  let retries = 0;
  life.onClose(retry.stop);
  return {
    restart() {
      since = clock.steadyMs();
      retries = 0;
    },
    refused() {
      const wait = RETRIES_MS[retries];
      if (retry.isSet || wait === undefined || clock.steadyMs() - since > RETRY_FOR_MS) return;
      retries += 1;
      retry.set(wait);
    },
    beforeRetry(retriesOfCall) {
      retry.stop();
      return pause(clock, RETRIES_MS[retriesOfCall] ?? 0);
    },
  };
}
