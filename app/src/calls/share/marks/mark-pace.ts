import type { Clock } from '../../../../../lib/flow/clock.ts';

/** How fast this device draws for others. */
export type MarkPace = {
  /** So many events were sent. */
  sent(events: number): void;
  /** Between two pieces of a line. */
  pieceMs(): number;
};

const PIECE_MS = 50;
const MINUTE_MS = 60_000;
/** So many in the last minute, and pieces take twice as long. */
const TWICE_AS_SLOW = 15;

/**
 * Relays count what comes from an address within a minute, and many take nothing more from 240 on: no message either. Whoever
 * draws for long, or for many, draws in longer pieces.
 */
export function createMarkPace(clock: Clock): MarkPace {
  let count = 0;
  let countedAt = clock.steadyMs();
  const counted = () => count * 2 ** ((countedAt - clock.steadyMs()) / MINUTE_MS);
  return {
    sent(events) {
      count = counted() + events;
      countedAt = clock.steadyMs();
    },
    pieceMs: () => PIECE_MS * 2 ** (counted() / TWICE_AS_SLOW),
  };
}
