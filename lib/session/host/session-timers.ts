import { type Clock, every } from '../../flow/clock.ts';
import { createProtocolTimers, type TimerGuard } from '../../room/timers/protocol-timers.ts';

type Beat = 'heartbeat' | 'reply' | 'renewal' | 'sweep';

/** The timers of a session. Each function returns one that cancels its timer. */
export type SessionTimers = {
  after(name: Beat, milliseconds: number, run: () => void): () => void;
  every(name: Beat, milliseconds: number, run: () => void): () => void;
  close(): void;
};

export const plainTimers = (clock: Clock): SessionTimers => ({
  after: (_name, milliseconds, run) => clock.later(run, milliseconds),
  every: (_name, milliseconds, run) => every(clock, milliseconds, run),
  close() {},
});

/** Timers that stand still while the host has suspended the session. */
export function hostedTimers(guard: TimerGuard, clock: Clock): SessionTimers {
  const timers = createProtocolTimers(guard, clock);
  const stopOf = (name: Beat) => () => timers.cancel(name);
  return {
    after(name, milliseconds, run) {
      timers.schedule(name, milliseconds, run);
      return stopOf(name);
    },
    every(name, milliseconds, run) {
      timers.schedule(name, milliseconds, run, milliseconds);
      return stopOf(name);
    },
    close: timers.close,
  };
}
