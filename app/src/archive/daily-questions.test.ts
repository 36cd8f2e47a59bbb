/*
 * Runs one asker over six conversations on a fake clock and logs the names in the order of asking;
 * `ask` sets `askedAt` to the current second, so that a conversation has to wait again.
 */
import { expect, test } from 'vitest';
import { createFakeClock } from '../../../testing/fake-clock.ts';
import { createDailyQuestions } from './daily-questions.ts';

const HOUR = 3600;

test('conversations ask once a day, the one first that has waited longest, and few at a time', async () => {
  const clock = createFakeClock();
  const now = () => Math.floor(clock.nowMs() / 1000);
  const asked: string[] = [];
  const askDaily = createDailyQuestions(clock);
  const add = (name: string, hoursAgo: number | null) => {
    let askedAt = hoursAgo === null ? null : now() - hoursAgo * HOUR;
    return askDaily({
      get askedAt() {
        return askedAt;
      },
      async ask() {
        asked.push(name);
        askedAt = now();
      },
    });
  };
  add('yesterday', 25);
  add('today', 20);
  add('offline', null);
  const leave = add('closed', 40);
  add('last week', 170);
  leave();
  // while the clock was ahead
  add('next year', -8760);
  // Turns come every 15 seconds, so 30 seconds give two. A date ahead counts as 0 and goes first;
  // `null` is passed over.
  await clock.pass(30_000);
  expect(asked).toEqual(['next year', 'last week']);
  await clock.pass(60_000);
  expect(asked).toEqual(['next year', 'last week', 'yesterday']);
  await clock.pass(4 * HOUR * 1000);
  expect(asked).toEqual(['next year', 'last week', 'yesterday', 'today']);
  // Another day makes all four due once more: 4 + 4 = 8.
  await clock.pass(24 * HOUR * 1000);
  expect(asked).toHaveLength(8);
});
