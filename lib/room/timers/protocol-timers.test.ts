/*
 * Runs the protocol timers against a fake clock and a guard that the tests control. Through `open`
 * a test can refuse a stage, hold back work that has begun, or suspend the session. Effects log
 * their name and the milliseconds since the start, so the expected logs state exactly when each
 * timer ran.
 */
import { expect, test, vi } from 'vitest';
import { createFakeClock } from '../../../testing/fake-clock.ts';
import { createProtocolTimers, type TimerGuard } from './protocol-timers.ts';

function open() {
  const clock = createFakeClock();
  const started = clock.nowMs();
  let suspend: (suspended: boolean) => void = () => {};
  const refused = new Set<string>();
  /** Work that the host delays for a moment. */
  let held: Promise<void> | null = null;
  const guard: TimerGuard = {
    check(stage) {
      if (refused.has(stage)) throw new Error('not now');
    },
    task: async (_name, run) => {
      // While `held` is null this costs only a microtask. Otherwise the timer has fired but its
      // work has not begun, which leaves room to replace the timer in between.
      await held;
      return run(guard);
    },
    onSuspend(listener) {
      suspend = listener;
      return () => {
        suspend = () => {};
      };
    },
    retainRoot: vi.fn(),
  };
  const log: string[] = [];
  return {
    clock,
    guard,
    refused,
    log,
    timers: createProtocolTimers(guard, clock),
    note: (name: string) => () => void log.push(`${name} ${clock.nowMs() - started}`),
    // Reads the variable at each call, because registering a listener and ending the watch both
    // replace it.
    suspend: (suspended: boolean) => suspend(suspended),
    holdUntil: (released: Promise<void>) => {
      held = released;
    },
  };
}

test('a delayed timer fires once and keeps its interval', async () => {
  const { clock, timers, log, note, refused } = open();
  timers.schedule('beat', 5000, note('beat'), 5000);
  timers.schedule('once', 7000, note('once'));
  await clock.pass(5000);
  await clock.sleep(17_000);
  // The run at 22000 was due at 10000. Two whole intervals were missed, so the next is due at
  // 10000 + 3 × 5000 = 25000. That one is refused here, but the timer was set again before the
  // check, hence `beat 30000`.
  refused.add('timer-beat');
  await clock.pass(3000);
  refused.clear();
  await clock.pass(5000);
  expect(log).toEqual(['beat 5000', 'once 22000', 'beat 22000', 'beat 30000']);
  expect([timers.has('beat'), timers.has('once')]).toEqual([true, false]);
});

test('while the session is stopped no timer fires, and afterwards all have their old times', async () => {
  const { clock, timers, log, note, suspend } = open();
  timers.schedule('soon', 1000, note('soon'));
  timers.schedule('later', 5000, note('later'));
  timers.schedule('never', 1000, note('never'));
  suspend(true);
  timers.schedule('new', 2000, note('new'));
  timers.cancel('never');
  await clock.pass(3000);
  expect(log).toEqual([]);
  // Due times stood still, not the clock. `soon` and `new` are overdue at 3000 and fire at once,
  // while `later` still has 2000 to wait.
  suspend(false);
  await clock.pass(2000);
  expect(log).toEqual(['soon 3000', 'new 3000', 'later 5000']);
});

test('work that was begun for a cancelled timer does nothing', async () => {
  const { clock, timers, log, note, holdUntil } = open();
  let release = () => {};
  holdUntil(
    new Promise((resolve) => {
      release = resolve;
    }),
  );
  timers.schedule('renewal', 1000, note('old'));
  await clock.pass(1000);
  // Replacing the timer changes the serial of the old one, so its held work finds itself outdated
  // after `release` and returns without logging.
  timers.schedule('renewal', 1000, note('new'));
  release();
  await clock.pass(1000);
  expect(log).toEqual(['new 2000']);

  timers.schedule('last', 1000, note('last'));
  timers.close();
  // After `close` this is ignored silently. With a delay of 0 it would otherwise have run at once.
  timers.schedule('late', 0, note('late'));
  await clock.pass(1000);
  expect(log).toHaveLength(1);
});

test('long work continues only while its timer still exists', async () => {
  const { clock, timers, guard } = open();
  const claims: boolean[] = [];
  // The first claim removes the timer and so uses up its serial, which is why the second gets
  // false.
  timers.scheduleRoot('life', 1000, async (claim) => claims.push(claim(guard), claim(guard)));
  await clock.pass(1000);
  expect(claims).toEqual([true, false]);
  expect(guard.retainRoot).toHaveBeenCalledOnce();
  expect(timers.has('life')).toBe(false);
});

test('refuses invalid times', () => {
  const { timers } = open();
  const effect = () => {};
  // An interval must be above zero because missed runs are counted by dividing by it, though a
  // delay of 0 is fine.
  for (const [delay, interval] of [[-1], [Number.NaN], [0, 0], [0, Number.POSITIVE_INFINITY]] as const) {
    expect(() => timers.schedule('x', delay, effect, interval)).toThrow('invalid protocol timer');
  }
  expect(() => timers.scheduleRoot('x', -1, async () => {})).toThrow('invalid lifecycle root timer');
});
