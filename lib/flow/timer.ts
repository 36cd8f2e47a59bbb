import type { Clock } from './clock.ts';

/** One wait at a time for the same work. */
export type Timer = {
  readonly isSet: boolean;
  /** Runs the work after so many milliseconds, and not when it would have run before. */
  set(milliseconds: number): void;
  /** Runs the work after so many milliseconds, unless it waits already. */
  setOnce(milliseconds: number): void;
  /** Runs the work after so many milliseconds at most. */
  setWithin(milliseconds: number): void;
  stop(): void;
};

export function createTimer(clock: Pick<Clock, 'later' | 'steadyMs'>, run: () => unknown): Timer {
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

  const isSet = () => dueAt !== Number.POSITIVE_INFINITY;

  return {
    get isSet() {
      return isSet();
    },
    stop,
    set,
    setOnce: (milliseconds) => isSet() || set(milliseconds),
    setWithin(milliseconds) {
      if (clock.steadyMs() + milliseconds < dueAt) set(milliseconds);
    },
  };
}
