import { vi } from 'vitest';
import type { Clock } from '../lib/flow/clock.ts';
import { areKeysInWork, isWorking } from './own-work.ts';

export type FakeClock = Clock & {
  /** Moves time on, runs what falls due in its order, and lets promises settle in between. */
  pass(milliseconds: number): Promise<void>;
  /** The computer sleeps: what fell due meanwhile runs once, afterwards. */
  sleep(milliseconds: number): Promise<void>;
  /** The person sets the time of day back. By less than nothing, it leaps ahead. */
  setBack(milliseconds: number): void;
  /** As `performance.now`: it knows nothing of the time of day. */
  engineMs(): number;
};

type Timer = { readonly at: number; readonly run: () => void };

/** Something may wait for the test itself, such as a database that another window still has open. */
const MOST_LOOKS = 200;

/** Until the page's own work is done, however slow the machine is: it loads parts, works out keys, and writes databases and files. */
async function settleAll(): Promise<void> {
  for (let looks = 0; looks < MOST_LOOKS; looks++) {
    await vi.dynamicImportSettled();
    if (!isWorking()) return;
  }
}

/** For tests of long times, in which the page's own work waits for nothing but keys. Many times as quick. */
export async function settleQuickly(): Promise<void> {
  do await new Promise<void>((resolve) => setImmediate(resolve));
  while (areKeysInWork());
}

/** Begins at 2026-01-01, 00:00 UTC. */
export function createFakeClock(startMs = 1_767_225_600_000, settle = settleAll): FakeClock {
  let now = startMs;
  let behind = 0;
  let mostAhead = 0;
  const timers = new Set<Timer>();
  const nextUntil = (end: number) =>
    [...timers]
      .filter(({ at }) => at <= end)
      .reduce<Timer | null>((first, each) => (first && first.at <= each.at ? first : each), null);

  const clock: FakeClock = {
    nowMs: () => now - behind,
    steadyMs: () => now + mostAhead,
    engineMs: () => now,
    later(run, milliseconds) {
      const timer = { at: now + Math.max(0, milliseconds), run };
      timers.add(timer);
      return () => timers.delete(timer);
    },
    async pass(milliseconds) {
      const end = now + milliseconds;
      await settle();
      for (let timer = nextUntil(end); timer; timer = nextUntil(end)) {
        timers.delete(timer);
        now = Math.max(now, timer.at);
        timer.run();
        await settle();
      }
      now = end;
    },
    sleep(milliseconds) {
      now += milliseconds;
      return clock.pass(0);
    },
    setBack(milliseconds) {
      behind += milliseconds;
      mostAhead = Math.max(mostAhead, -behind);
    },
  };
  return clock;
}

/**
 * What is polled for takes its own time, and so do parts, keys and databases beside a clock that settles quickly: it goes only a
 * little faster than they do.
 */
export async function passWhile(clock: FakeClock, work: Promise<unknown>): Promise<void> {
  let isDone = false;
  const done = work.finally(() => {
    isDone = true;
  });
  done.catch(() => {}); // it is told at the end
  while (!isDone) {
    await clock.pass(20);
    await new Promise((resolve) => setTimeout(resolve, 1));
  }
  await done;
}
