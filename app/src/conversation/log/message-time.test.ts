import { expect, test } from 'vitest';
import { dayLabel, formatDay, formatExactTime } from './message-time.ts';

process.env.TZ = 'Europe/Berlin';

const at = (text: string) => new Date(text).getTime();
const clock = (text: string) => new Date(text).toLocaleTimeString(undefined, { hour: '2-digit', minute: '2-digit' });
const month = (text: string) => new Date(text).toLocaleDateString(undefined, { month: 'short' });

const wholeDay = (text: string) => new Date(text).toLocaleDateString(undefined, { weekday: 'long' });
const wholeMonth = (text: string) => new Date(text).toLocaleDateString(undefined, { month: 'long' });

const DAYS = [
  ['2026-03-10T00:01', '2026-03-10T23:59', 'Today'],
  ['2026-03-09T09:05', '2026-03-10T15:00', 'Yesterday'],
  ['2026-03-03T09:05', '2026-03-10T15:00', `${wholeDay('2026-03-03T09:05')} 3 ${wholeMonth('2026-03-03T09:05')}`],
  ['2025-12-31T09:05', '2026-03-10T15:00', `${wholeDay('2025-12-31T09:05')} 31 ${wholeMonth('2025-12-31T09:05')} 2025`],
  // Sunday the 29th had only 23 hours
  ['2026-03-29T12:00', '2026-03-30T00:30', 'Yesterday'],
] as const;

test.each(DAYS)('%s, seen at %s, stands under "%s"', (then, now, words) => {
  expect(formatDay(at(then) / 1000, at(now))).toBe(words);
});

const EXACT = [
  ['2026-03-10T00:01', '2026-03-10T23:59', clock('2026-03-10T00:01')],
  ['2026-03-09T23:59', '2026-03-10T00:01', `9 ${month('2026-03-09')} · ${clock('2026-03-09T23:59')}`],
  ['2025-12-31T09:05', '2026-03-10T15:00', `31 ${month('2025-12-31')} 2025 · ${clock('2025-12-31T09:05')}`],
] as const;

test.each(EXACT)('exactly: %s, seen at %s, reads "%s"', (then, now, words) => {
  expect(formatExactTime(at(then) / 1000, at(now))).toBe(words);
});

const shortDay = (text: string) => new Date(text).toLocaleDateString(undefined, { weekday: 'short' });

const SHORT = [
  // somebody's clock is ahead
  ['2026-03-11T09:05', '2026-03-10T15:00', 'Today'],
  ['2026-03-09T23:59', '2026-03-10T00:01', 'Yesterday'],
  ['2026-03-29T12:00', '2026-03-30T00:30', 'Yesterday'],
  ['2026-03-04T23:59', '2026-03-10T00:01', shortDay('2026-03-04T23:59')],
  ['2026-03-03T09:05', '2026-03-10T15:00', `3 ${month('2026-03-03')}`],
  ['2025-12-31T09:05', '2026-03-10T15:00', `31 ${month('2025-12-31')} 2025`],
] as const;

test.each(SHORT)('shortly: %s, seen at %s, was "%s"', (then, now, words) => {
  expect(dayLabel(at(then) / 1000, at(now))).toBe(words);
});
