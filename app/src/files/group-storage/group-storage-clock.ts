import type { Clock } from '../../../../lib/flow/clock.ts';

/** Notices that this device's clock is wrong: then every signature it makes is refused. */
export type ClockGuard = {
  /** Nothing is sent while it is true. */
  readonly isHeld: boolean;
  /** Looks at a refusal. */
  check(response: Response): void;
};

const TOLERANCE_MS = 30_000;

export function createClockGuard(clock: Clock, uptimeMs: () => number, onWrong: () => void): ClockGuard {
  /** By how much the clock is off, and how it stood to the uptime then. */
  let stop: { readonly skewMs: number; readonly offsetMs: number } | null = null;
  const offsetMs = () => clock.nowMs() - uptimeMs();

  return {
    get isHeld() {
      // both run on alike until somebody sets the clock
      if (stop && Math.abs(offsetMs() - stop.offsetMs) > stop.skewMs / 2) stop = null;
      return stop !== null;
    },
    check({ status, headers }) {
      const reason = headers.get('X-Reason');
      if (status !== 401 || (reason !== 'future' && reason !== 'expired')) return;
      const skewMs = Math.abs(clock.nowMs() - Date.parse(headers.get('Date') ?? ''));
      if (!(skewMs > TOLERANCE_MS) || stop) return;
      stop = { skewMs, offsetMs: offsetMs() };
      onWrong();
    },
  };
}
