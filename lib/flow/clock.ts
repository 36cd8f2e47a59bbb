/** Time as everybody gets it handed in, so that tests can move it. */
export type Clock = {
  /** Milliseconds since 1970, to compare with dates and to show. Somebody may set them back at any time. */
  nowMs(): number;
  /** Whole milliseconds to measure waits with. They never go back. */
  steadyMs(): number;
  /** Runs once after the wait. Gives the way to call it off. */
  later(run: () => void, milliseconds: number): () => void;
};

export const nowSeconds = (clock: Clock): number => Math.floor(clock.nowMs() / 1000);

/** Resolves after the wait, which nothing can call off. */
export const pause = (clock: Clock, milliseconds: number): Promise<void> =>
  new Promise((resolve) => void clock.later(resolve, milliseconds));

/** Runs again and again, first after one interval. Gives its end. */
export function every(clock: Clock, milliseconds: number, run: () => void): () => void {
  let stop = clock.later(function again() {
    stop = clock.later(again, milliseconds);
    run();
  }, milliseconds);
  return () => stop();
}

/** The longest wait that timers take; a longer one would end at once. */
const LONGEST_WAIT_MS = 2 ** 31 - 1;

/** So far the time of day was ahead of the engine's own clock, which never goes back but rests while the computer sleeps. */
let mostAhead = 0;

export const systemClock: Clock = {
  nowMs: Date.now,
  steadyMs() {
    mostAhead = Math.max(mostAhead, Date.now() - performance.now());
    return Math.floor(performance.now() + mostAhead);
  },
  later(run, milliseconds) {
    const timer = setTimeout(run, Math.min(milliseconds, LONGEST_WAIT_MS));
    return () => clearTimeout(timer);
  },
};
