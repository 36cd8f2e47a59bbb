import type { Clock } from '../../../../lib/flow/clock.ts';
import type { Life } from '../../../../lib/flow/life.ts';
import { createTimer } from '../../../../lib/flow/timer.ts';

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
  // what ends with the life may take its time, and the wait may end meanwhile
  const timer = createTimer(clock, () => life.current() && work());
  life.onClose(timer.stop);
  return {
    now() {
      timer.stop();
      work();
    },
    soon() {
      if (life.current()) timer.setOnce(waitMs);
    },
  };
}
