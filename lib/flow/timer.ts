import type { Clock } from './clock.ts';

/** One wait at a time for the same work. */
export type Timer = {
  /** Runs the work after so many milliseconds, and not when it would have run before. */
  set(milliseconds: number): void;
  /** Runs the work after so many milliseconds at most. */
  setWithin(milliseconds: number): void;
  stop(): void;
};

export function createTimer(clock: Pick<Clock, 'later' | 'steadyMs'>, run: () => void): Timer {
  let cancel = () => {};
  let dueAt = Number.POSITIVE_INFINITY;

  function stop(): void {
    cancel();
    dueAt = Number.POSITIVE_INFINITY;
  }

  function set(milliseconds: number): void {
    cancel();
    dueAt = clock.steadyMs() + milliseconds;
    cancel = clock.later(() => {
      dueAt = Number.POSITIVE_INFINITY;
      run();
    }, milliseconds);
  }

  return {
    stop,
    set,
    setWithin(milliseconds) {
      if (clock.steadyMs() + milliseconds < dueAt) set(milliseconds);
    },
  };
}
