import { type Clock, nowSeconds, type Seconds } from './clock.ts';

/** Work that waits until the time of day has come to its date. */
type DatedWork = {
  has(name: string): boolean;
  /** Leaves the work out when it waits already, or as much as may wait does. It never runs before this returns. */
  add(name: string, date: Seconds, run: () => void): void;
  close(): void;
};

/** No timer tells when a person, or the computer itself, has corrected the time of day. */
const LOOK_MS = 60_000;

export function createDatedWork(clock: Clock, most: number): DatedWork {
  const waiting = new Map<string, () => void>();
  return {
    has: (name) => waiting.has(name),
    add(name, date, run) {
      if (waiting.size >= most || waiting.has(name)) return;
      function wait(): void {
        const left = (date - nowSeconds(clock)) * 1000;
        waiting.set(name, clock.later(look, Math.min(left, LOOK_MS)));
      }
      function look(): void {
        if (nowSeconds(clock) < date) {
          wait();
          return;
        }
        waiting.delete(name);
        run();
      }
      wait();
    },
    close() {
      for (const stop of waiting.values()) stop();
      waiting.clear();
    },
  };
}
