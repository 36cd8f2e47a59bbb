import type { Clock } from '../../../lib/flow/clock.ts';

/** After displays have changed, windows may go on moving by themselves, and frames may be older than the change. */
export type DisplaySettle = {
  /** Until this time of day, boxes may not lie where they should. 0 before any change. */
  readonly until: number;
  changed(): void;
  stop(): void;
};

const SETTLES_MS = 1000;
/** The system does not tell which windows it has moved, so their places are reported again. */
const REPORTS_AFTER_MS = [SETTLES_MS / 4, SETTLES_MS + 50];

export function createDisplaySettle(clock: Clock, report: () => void): DisplaySettle {
  let until = 0;
  let later: readonly (() => void)[] = [];
  function stop(): void {
    for (const callOff of later) callOff();
    later = [];
  }
  return {
    get until() {
      return until;
    },
    changed() {
      stop();
      until = clock.nowMs() + SETTLES_MS;
      later = REPORTS_AFTER_MS.map((milliseconds) => clock.later(report, milliseconds));
      report();
    },
    stop,
  };
}
