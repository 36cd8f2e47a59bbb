import type { Clock, Seconds } from '../../../lib/flow/clock.ts';
import type { SecondHand } from '../../../lib/flow/second-hand.ts';

/**
 * The date, for what cannot be taken back. A computer may start with a wrong one that lies ahead, and gets the right one from the
 * network half a minute later.
 */
export type SettledDate = {
  /** The earliest that each date of the last two minutes would make it now. -Infinity in the first two minutes. */
  now(): Seconds;
  close(): void;
};

export type SettledDateNeeds = {
  readonly clock: Pick<Clock, 'nowMs'>;
  readonly seconds: Pick<SecondHand, 'listen'>;
  /** As `performance.now`: `steadyMs` follows the date when it leaps ahead, since the computer may have slept. */
  engineMs(): number;
};

type Reading = { readonly at: number; readonly ahead: number };

const SETTLES_MS = 120_000;
/** Clocks are corrected by so little all the time. */
const SMALL_LEAP_MS = 1000;

export function createSettledDate({ clock, seconds, engineMs }: SettledDateNeeds): SettledDate {
  let readings: readonly Reading[] = [];

  function read(): number {
    const at = engineMs();
    const all = [...readings, { at, ahead: clock.nowMs() - at }];
    // the last one from before the two minutes tells what held when they began
    const first = all.findLastIndex((reading) => reading.at <= at - SETTLES_MS);
    readings = all.slice(Math.max(0, first));
    if (first < 0) return Number.NEGATIVE_INFINITY;
    const ahead = Math.min(...readings.map((reading) => reading.ahead));
    return Math.floor(Math.min(clock.nowMs(), at + ahead + SMALL_LEAP_MS) / 1000);
  }

  read();
  return { now: read, close: seconds.listen(read) };
}
