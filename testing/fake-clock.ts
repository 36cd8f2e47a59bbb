import type { Clock } from '../lib/flow/clock.ts';

export type FakeClock = Clock & {
  /** Moves time on, runs what falls due in its order, and lets promises settle in between. */
  pass(milliseconds: number): Promise<void>;
};

type Timer = { readonly at: number; readonly run: () => void };

/** Begins at 2026-01-01, 00:00 UTC. */
export function createFakeClock(startMs = 1_767_225_600_000): FakeClock {
  let now = startMs;
  const timers = new Set<Timer>();
  const settle = () => new Promise<void>((resolve) => setTimeout(resolve));
  const nextUntil = (end: number) =>
    [...timers]
      .filter(({ at }) => at <= end)
      .reduce<Timer | null>((first, each) => (first && first.at <= each.at ? first : each), null);

  return {
    nowMs: () => now,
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
  };
}
