import type { Clock } from '../../../lib/flow/clock.ts';
import type { Life } from '../../../lib/flow/life.ts';

/** Work that runs after a wait. Calls during the wait ask for the same run. */
export type DueRun = {
  readonly isWaiting: boolean;
  after(milliseconds: number): void;
  cancel(): void;
};

export function createDueRun(life: Life, clock: Clock, run: () => void): DueRun {
  let stop: (() => void) | null = null;
  function cancel(): void {
    stop?.();
    stop = null;
  }
  life.onClose(cancel);
  return {
    get isWaiting() {
      return stop !== null;
    },
    after(milliseconds) {
      stop ??= clock.later(() => {
        stop = null;
        run();
      }, milliseconds);
    },
    cancel,
  };
}
