import type { Clock } from '../../flow/clock.ts';

/** The host of a room session may suspend its work for a time, and decides which work may run. */
export type ProtocolGuard = {
  /** Throws when this stage may not run now. */
  check?(stage: string): void;
  /** Runs the function at once, as a part of this stage. */
  run?<T>(stage: string, make: () => T): T;
  /** Runs a piece of work with a guard of its own. */
  task?(name: string, run: (guard: ProtocolGuard) => Promise<unknown>): Promise<unknown>;
  /** Calls the listener with each stop and each return. Returns a function that ends this. */
  onSuspend?(listener: (suspended: boolean) => void): () => void;
  /** Lets the host keep track of work that is under way. */
  retain?(work: Promise<unknown>): void;
  /** The same for long work. */
  retainRoot?(work: Promise<unknown>): void;
};

/** A guard that can stop timers. */
export type TimerGuard = ProtocolGuard & Required<Pick<ProtocolGuard, 'task' | 'onSuspend'>>;

export type ProtocolTimers = {
  has(name: string): boolean;
  /** Replaces a timer of the same name. With an interval, it runs again and again. */
  schedule(name: string, delayMs: number, effect: (guard: ProtocolGuard) => unknown, intervalMs?: number): void;
  /** Begins long work. Just before it has an effect, the work calls `claim`, and continues only when that returns true. */
  scheduleRoot(name: string, delayMs: number, start: (claim: Claim) => Promise<unknown>): void;
  cancel(name: string): void;
  close(): void;
};

type Claim = (guard: ProtocolGuard) => boolean;

type Timer = {
  due: number;
  /** Changes whenever the timer is set or cancelled. Work that was begun for an earlier number no longer counts. */
  serial: number;
  stop: () => void;
  readonly fire: (isCurrent: () => boolean) => void;
};

/** Timers that stand still while the host has suspended the session, and afterwards continue with the times that they had. */
export function createProtocolTimers(guard: TimerGuard, clock: Clock): ProtocolTimers {
  const timers = new Map<string, Timer>();
  let isSuspended = false;
  let isClosed = false;

  function disarm(timer: Timer): void {
    timer.serial++;
    timer.stop();
  }

  function arm(timer: Timer): void {
    if (isSuspended) return;
    const serial = ++timer.serial;
    const isCurrent = () => timer.serial === serial;
    timer.stop = clock.later(() => timer.fire(isCurrent), Math.max(0, timer.due - clock.nowMs()));
  }

  function cancel(name: string): void {
    const timer = timers.get(name);
    if (timer) disarm(timer);
    timers.delete(name);
  }

  function put(name: string, delayMs: number, fire: Timer['fire']): Timer {
    cancel(name);
    const timer = { due: clock.nowMs() + delayMs, serial: 0, stop: () => {}, fire };
    timers.set(name, timer);
    arm(timer);
    return timer;
  }

  const endNotice = guard.onSuspend((suspended) => {
    isSuspended = suspended;
    for (const timer of timers.values()) {
      disarm(timer);
      arm(timer);
    }
  });

  return {
    has: (name) => timers.has(name),

    schedule(name, delayMs, effect, intervalMs) {
      if (isClosed) return;
      if (!isDelay(delayMs) || (intervalMs !== undefined && !(isDelay(intervalMs) && intervalMs > 0))) {
        throw new Error('invalid protocol timer');
      }
      const stage = `timer-${name}`;
      const timer = put(name, delayMs, (isCurrent) => {
        const work = guard.task(stage, async (own) => {
          if (!isCurrent()) return;
          if (intervalMs !== undefined) {
            // missed times are skipped, and the interval stays the same, also when this run is refused
            const missed = Math.floor((clock.nowMs() - timer.due) / intervalMs);
            timer.due += (missed + 1) * intervalMs;
            arm(timer);
          }
          own.check?.(stage);
          if (intervalMs === undefined) cancel(name);
          await effect(own);
        });
        work.catch(() => {}); // a guard that refuses means "not now", and there is no caller to tell
      });
    },

    scheduleRoot(name, delayMs, start) {
      if (isClosed) return;
      const { retainRoot } = guard;
      if (!retainRoot || !isDelay(delayMs)) throw new Error('invalid lifecycle root timer');
      put(name, delayMs, (isCurrent) => {
        const work = start((own) => {
          if (!isCurrent()) return false;
          own.check?.('lifecycle-timer-start');
          cancel(name);
          return true;
        });
        retainRoot.call(
          guard,
          work.catch(() => {}),
        );
      });
    },

    cancel,

    close() {
      if (isClosed) return;
      isClosed = true;
      endNotice();
      for (const name of [...timers.keys()]) cancel(name);
    },
  };
}

const isDelay = (milliseconds: number): boolean => Number.isFinite(milliseconds) && milliseconds >= 0;
