/*
 * Tries how the state of a called member follows from the age of the own call, from whether they
 * have opened the chat, and from whether they have been on the call.
 */
import { expect, test } from 'vitest';
import { nowSeconds } from '../../../../lib/flow/clock.ts';
import type { Participant } from '../../../../lib/session/people-view.ts';
import { createFakeClock } from '../../../../testing/fake-clock.ts';
import { createCalledPerson } from './outgoing-ring.ts';

/** Rings at Ben's. */
function call() {
  const clock = createFakeClock();
  const own = { since: nowSeconds(clock), others: [] as Participant[] };
  const ends: number[] = [];
  const chat = { isOpened: true };
  const ben = createCalledPerson('Ben', {
    own,
    clock,
    hasOpened: () => chat.isOpened,
    onEnd: () => ends.push(clock.nowMs()),
  });
  const setOthers = (...names: readonly string[]) => {
    own.others = names.map((participant) => ({ participant }) as Participant);
    ben.follow();
  };
  // Reports a call without others, which starts the timer for the minute.
  setOthers();
  return { clock, ben, chat, ends, setOthers };
}

test('a member is called for a minute, and then has not answered', async () => {
  const { clock, ben, ends, setOthers } = call();
  await clock.pass(59_000);
  expect([ben.ring(), ends.length]).toEqual(['ringing', 0]);
  await clock.pass(1000);
  // At 60 seconds nothing of the minute is left, and the timer has told the end once.
  expect([ben.ring(), ends.length]).toEqual(['unanswered', 1]);
  setOthers('Ben');
  expect(ben.ring()).toBeNull();
});

test('a member who has been on the call and left is not called again', async () => {
  const { clock, ben, ends, setOthers } = call();
  setOthers('Robot');
  expect(ben.ring()).toBe('ringing');
  setOthers('Robot', 'Ben');
  // Ben leaves, but that he has come is remembered, and his coming has stopped the timer.
  setOthers();
  await clock.pass(60_000);
  expect([ben.ring(), ends]).toEqual([null, []]);
});

test('a call rings nowhere until the member has opened the chat to which they are invited', async () => {
  const { clock, ben, chat } = call();
  chat.isOpened = false;
  expect(ben.ring()).toBe('unopened');
  await clock.pass(30_000);
  chat.isOpened = true;
  // The minute counts from the start of the call and not from the opening, so 30 seconds are left.
  expect(ben.ring()).toBe('ringing');
});
