/** Whole seconds: a time since 1970, as Nostr events have it, or how long something takes. */
export type Seconds = number;

/** Every module gets its time from a clock that is handed in, so that tests can move it. */
export type Clock = {
  /** Milliseconds since 1970, to compare with dates and to show. The person may set this clock back at any time. */
  nowMs(): number;
  /** Whole milliseconds to measure waits with. This clock never goes back. */
  steadyMs(): number;
  /** Calls `run` once after the wait. Returns a function that cancels it. */
  later(run: () => void, milliseconds: number): () => void;
};

export const nowSeconds = (clock: Clock): Seconds => Math.floor(clock.nowMs() / 1000);

/** Resolves after the wait, which cannot be cancelled. */
export const pause = (clock: Clock, milliseconds: number): Promise<void> =>
  new Promise((resolve) => void clock.later(resolve, milliseconds));

/** Calls `run` after each interval, the first time after one interval. Returns a function that stops it. */
export function every(clock: Clock, milliseconds: number, run: () => void): () => void {
  let stop = clock.later(function again() {
    stop = clock.later(again, milliseconds);
    run();
  }, milliseconds);
  return () => stop();
}

/** The longest wait that timers accept. They would end a longer one at once. */
const LONGEST_WAIT_MS = 2 ** 31 - 1;

/**
 * How far the time of day has been ahead of the engine's own clock at most. That clock never goes back, but it rests while the
 * computer sleeps.
 */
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
