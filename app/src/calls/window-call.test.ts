/*
 * Checks that entering a call ends the one before it, and that a late end of an earlier call
 * leaves the current one alone.
 */
import { expect, test, vi } from 'vitest';
import { createWindowCall } from './window-call.ts';

test('a member who enters a call leaves the one that they were on, in whichever room', () => {
  const setCallActive = vi.fn();
  const windowCall = createWindowCall({ setCallActive });
  const enter = () => {
    // Runs only when the call is left, so `hasEnded` is set by then.
    const leave = vi.fn(() => hasEnded());
    const hasEnded = windowCall.enter(leave);
    return { leave, hasEnded };
  };
  const choir = enter();
  const garden = enter();
  expect([choir.leave.mock.calls.length, garden.leave.mock.calls.length, windowCall.isOn]).toEqual([1, 0, true]);
  choir.hasEnded(); // it may say so late
  expect(windowCall.isOn).toBe(true);
  windowCall.leave();
  expect([garden.leave.mock.calls.length, windowCall.isOn]).toEqual([1, false]);
  expect(setCallActive).toHaveBeenLastCalledWith(false);
});

test('a member who leaves a call and joins it again is on it, although the first time ends late', () => {
  const windowCall = createWindowCall(undefined);
  const leave = () => {};
  const hasEnded = windowCall.enter(leave);
  // The same function again: each entry is wrapped anew, so the first `hasEnded` does not match
  // the second.
  windowCall.enter(leave);
  hasEnded();
  expect(windowCall.isOn).toBe(true);
});
