import type { Clock } from '../../../../lib/flow/clock.ts';
import type { Life } from '../../../../lib/flow/life.ts';

/** Work for which many changes ask at a time, and which is done once for all of them. */
export type SharedRun = {
  /** Does it now, also for those who have asked for it. */
  now(): void;
  /** Does it after the wait, unless it is done before. Does nothing once the life is over. */
  soon(): void;
};

export function createSharedRun(
  life: Pick<Life, 'current' | 'onClose'>,
  clock: Clock,
  waitMs: number,
  work: () => void,
): SharedRun {
  let stopWaiting: (() => void) | null = null;

  function stop(): void {
    stopWaiting?.();
    stopWaiting = null;
  }

  function now(): void {
    stop();
    work();
  }

  life.onClose(stop);
  return {
    now,
    soon() {
      // what ends with the life may take its time, and the wait may end meanwhile
      if (life.current()) stopWaiting ??= clock.later(() => life.current() && now(), waitMs);
    },
  };
}
