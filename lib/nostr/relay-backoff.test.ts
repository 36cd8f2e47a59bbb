import { expect, test } from 'vitest';
import { type DialLease, RelayBackoff } from './relay-backoff.ts';

const A = 'wss://a.example/';

function setUp() {
  const clock = { now: 1_000_000, nowMs: () => 0, steadyMs: () => clock.now, later: () => () => {} };
  return { clock, backoff: new RelayBackoff(clock) };
}

test('a relay that keeps failing gets longer and longer pauses', () => {
  const { clock, backoff } = setUp();
  const pauses = Array.from({ length: 5 }, () => {
    backoff.failedDial(A);
    backoff.failedDial(A); // another pool noticed the same failure
    const pause = backoff.retryAt(A) - clock.now;
    clock.now += pause - 1;
    expect(backoff.reserve(A)).toBeNull();
    clock.now += 1;
    return pause;
  });
  expect(pauses).toEqual([1000, 2000, 4000, 8000, 8000]);
  backoff.answered(A);
  backoff.failedDial(A);
  expect(backoff.retryAt(A)).toBe(clock.now + 1000);
});

test('a relay that keeps hanging up is dialled less and less often, until a connection lasts', () => {
  const { clock, backoff } = setUp();
  /** Plays a connection that is dialled as soon as allowed. Returns how long after that the relay may be dialled again. */
  const pauseAfter = (lasted: number) => {
    clock.now = Math.max(clock.now + 1, backoff.retryAt(A));
    const dialledAt = clock.now;
    clock.now += lasted;
    backoff.lineLost(A, dialledAt);
    backoff.lineLost(A, dialledAt); // another pool lost its connection as well
    return Math.max(clock.now, backoff.retryAt(A)) - dialledAt;
  };
  expect([1, 2, 3, 4, 5].map(() => pauseAfter(200))).toEqual([200, 15_000, 30_000, 60_000, 60_000]);
  expect([15_000, 200, 200].map(pauseAfter)).toEqual([15_000, 200, 15_000]);
  backoff.forgetFailures(A);
  expect([backoff.open(A), pauseAfter(200)]).toEqual([true, 200]);
});

test('only one pool at a time dials a relay that has failed', () => {
  const { clock, backoff } = setUp();
  expect([backoff.reserve(A), backoff.reserve(A)]).not.toContain(null);
  backoff.failedDial(A);
  clock.now += 1000;
  const first = backoff.reserve(A) as DialLease;
  expect(backoff.reserve(A)).toBeNull();
  backoff.failedDial(A); // another caller dialled without asking: the lease still holds
  expect(backoff.release(first)).toBe(true);
  expect(backoff.release(first)).toBe(false);
  clock.now += 2000;

  const forgotten = backoff.reserve(A) as DialLease;
  clock.now += 29_999;
  expect(backoff.open(A)).toBe(false);
  clock.now += 1;
  expect(backoff.reserve(A)).not.toBeNull();
  expect(backoff.release(forgotten)).toBe(false);
  backoff.answered(A);
  expect(backoff.open(A)).toBe(true);
});

test('pauses that a relay asks for grow while they follow each other', () => {
  const { clock, backoff } = setUp();
  const pause = () => {
    backoff.throttled(A);
    backoff.throttled(A);
    return backoff.writeHeldUntil(A) - clock.now;
  };
  expect(pause()).toBe(5000);
  expect([backoff.writeHeld(A), backoff.readHeld(A)]).toEqual([true, false]);
  clock.now += 5000;
  expect(backoff.writeHeld(A)).toBe(false);
  expect(pause()).toBe(10_000);
  clock.now += 70_000;
  expect(pause()).toBe(5000);
});

test('a relay that refuses connections is not dialled before its pause is over', () => {
  const { clock, backoff } = setUp();
  backoff.refusedUpgrade(A);
  expect([backoff.failing(A), backoff.retryAt(A)]).toEqual([true, clock.now + 5000]);
});
