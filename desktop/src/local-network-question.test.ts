/*
 * Plays a person who answers each question, on a clock that the test moves, and counts how often
 * they are asked.
 */
import { expect, test, vi } from 'vitest';
import { createFakeClock } from '../../testing/fake-clock.ts';
import { createLocalNetworkQuestion } from './local-network-question.ts';

const MINUTE = 60_000;

test('each "Not now" makes the next question wait longer, and "Allow" holds', async () => {
  const clock = createFakeClock();
  const ask = vi.fn(async () => 0);
  const mayConnect = createLocalNetworkQuestion({ clock, ask });
  const questionsWithin = async (minutes: number) => {
    ask.mockClear();
    // Four tries a minute, 15 seconds apart, are all refused, whether or not they lead to a
    // question.
    for (let tries = 0; tries < minutes * 4; tries++) {
      expect(await mayConnect()).toBe(false);
      await clock.pass(MINUTE / 4);
    }
    return ask.mock.calls.length;
  };
  // The clock runs on between the calls, so these spans start at minutes 0, 1 and 11, with one
  // question in each.
  expect([await questionsWithin(1), await questionsWithin(10), await questionsWithin(60)]).toEqual([1, 1, 1]);
  expect(await questionsWithin(600)).toBe(0);

  const another = createLocalNetworkQuestion({ clock, ask: async () => 1 });
  expect(await another()).toBe(true);
});
