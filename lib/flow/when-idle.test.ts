/*
 * Checks both branches of `whenIdle`, the timer and the engine's own idle callback. The first test
 * needs a runtime without `requestIdleCallback`, so stubs and fake timers are undone after each
 * test.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { whenIdle } from './when-idle.ts';

afterEach(() => {
  vi.unstubAllGlobals();
  vi.useRealTimers();
});

test('work waits for a timer where the engine does not tell when it is idle, and can be called off there', () => {
  vi.useFakeTimers();
  const [run, calledOff] = [vi.fn(), vi.fn()];
  whenIdle(run);
  whenIdle(calledOff)();
  expect(run).not.toHaveBeenCalled();
  vi.runAllTimers();
  expect(run).toHaveBeenCalledOnce();
  expect(calledOff).not.toHaveBeenCalled();
});

test('an engine that tells is asked, and no timer is set', () => {
  vi.useFakeTimers();
  const [ask, callOff, run] = [vi.fn(() => 7), vi.fn(), vi.fn()];
  vi.stubGlobal('requestIdleCallback', ask);
  vi.stubGlobal('cancelIdleCallback', callOff);
  // The 7 from `ask` must reach `callOff`, which shows that the right request is cancelled.
  whenIdle(run, 1000)();
  expect(ask).toHaveBeenCalledExactlyOnceWith(run, { timeout: 1000 });
  expect(callOff).toHaveBeenCalledExactlyOnceWith(7);
  expect(vi.getTimerCount()).toBe(0);
});
