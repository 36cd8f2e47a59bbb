import type { Clock } from '../../../lib/flow/clock.ts';
import { backoffDelay } from '../../../lib/nostr/relay-backoff.ts';

/** When what could not be finished is tried again: less and less often, for as long as the program runs. */
export interface RetrySchedule {
  isDue(room: string): boolean;
  failed(room: string): void;
  /** It went well, or the person wants it now. */
  forget(room: string): void;
}

const FIRST_PAUSE_MS = 60_000;
const LONGEST_PAUSE_MS = 6 * 60 * 60 * 1000;

export function createRetrySchedule(clock: Pick<Clock, 'steadyMs'>): RetrySchedule {
  const failures = new Map<string, { readonly count: number; readonly nextAt: number }>();
  return {
    isDue: (room) => clock.steadyMs() >= (failures.get(room)?.nextAt ?? 0),
    failed(room) {
      const count = (failures.get(room)?.count ?? 0) + 1;
      const nextAt = clock.steadyMs() + backoffDelay(count, FIRST_PAUSE_MS, LONGEST_PAUSE_MS);
      failures.set(room, { count, nextAt });
    },
    forget: (room) => void failures.delete(room),
  };
}
