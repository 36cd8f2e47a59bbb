/*
 * Checks the wording of dates and times, mostly against tables that give when a message was sent,
 * when it is seen, and the words expected. The times carry no zone and count as local, so one
 * fixed zone decides where a day begins. The expected time of day comes from the engine itself, so
 * the tests hold in any region.
 */
import { expect, test } from 'vitest';
import { dayLabel, formatDay, formatExactTime, formatFullTime, formatShortTime } from './dates.ts';

// This works after the imports because dates.ts makes its clock format at the first use, not while
// it loads.
process.env.TZ = 'Europe/Berlin';

const at = (text: string) => new Date(text).getTime();
const clock = (text: string) => new Date(text).toLocaleTimeString(undefined, { hour: 'numeric', minute: '2-digit' });

const DAYS = [
  ['2026-03-10T00:01', '2026-03-10T23:59', 'Today'],
  ['2026-03-09T09:05', '2026-03-10T15:00', 'Yesterday'],
  ['2026-03-03T09:05', '2026-03-10T15:00', 'Tuesday 3 March'],
  ['2025-12-31T09:05', '2026-03-10T15:00', 'Wednesday 31 December 2025'],
  // Sunday the 29th had only 23 hours
  ['2026-03-29T12:00', '2026-03-30T00:30', 'Yesterday'],
] as const;

test.each(DAYS)('a message of %s, seen at %s, stands under "%s"', (then, now, words) => {
  // The message's time goes in as seconds, the present as milliseconds.
  expect(formatDay(at(then) / 1000, at(now))).toBe(words);
});

const EXACT = [
  ['2026-03-10T00:01', '2026-03-10T23:59', clock('2026-03-10T00:01')],
  ['2026-03-09T23:59', '2026-03-10T00:01', `9 Mar · ${clock('2026-03-09T23:59')}`],
  ['2025-12-31T09:05', '2026-03-10T15:00', `31 Dec 2025 · ${clock('2025-12-31T09:05')}`],
] as const;

test.each(EXACT)('the exact time of %s, seen at %s, reads "%s"', (then, now, words) => {
  expect(formatExactTime(at(then) / 1000, at(now))).toBe(words);
});

test('a full time includes its year', () => {
  expect(formatFullTime(at('2026-03-03T09:05') / 1000)).toBe(`Tuesday 3 March 2026, ${clock('2026-03-03T09:05')}`);
});

/**
 * Wed is 6 calendar days back, below the limit of 7. 3 Mar is exactly 7 back, so it gets its date.
 */
const SHORT = [
  // the clock of the sender is ahead
  ['2026-03-11T09:05', '2026-03-10T15:00', 'Today'],
  ['2026-03-09T23:59', '2026-03-10T00:01', 'Yesterday'],
  ['2026-03-29T12:00', '2026-03-30T00:30', 'Yesterday'],
  ['2026-03-04T23:59', '2026-03-10T00:01', 'Wed'],
  // after a week, the weekday would be the same as today's
  ['2026-03-03T09:05', '2026-03-10T15:00', '3 Mar'],
  ['2025-12-31T09:05', '2026-03-10T15:00', '31 Dec 2025'],
] as const;

test.each(SHORT)('the short time of %s, seen at %s, is "%s"', (then, now, words) => {
  expect(dayLabel(at(then) / 1000, at(now))).toBe(words);
  expect(formatShortTime(at(then) / 1000, at(now))).toBe(words === 'Today' ? clock(then) : words);
});
