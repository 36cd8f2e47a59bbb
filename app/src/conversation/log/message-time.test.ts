import { expect, test } from 'vitest';
import { formatExactTime, formatMessageTime } from './message-time.ts';

process.env.TZ = 'Europe/Berlin';

const at = (text: string) => new Date(text).getTime();
const clock = (text: string) => new Date(text).toLocaleTimeString(undefined, { hour: '2-digit', minute: '2-digit' });
const month = (text: string) => new Date(text).toLocaleDateString(undefined, { month: 'short' });
const weekday = (text: string) => new Date(text).toLocaleDateString(undefined, { weekday: 'short' });

test.each([
  [-90, 'just now'],
  [44, 'just now'],
  [45, '1 minute ago'],
  [89, '1 minute ago'],
  [90, '2 minutes ago'],
  [3599, '60 minutes ago'],
])('%i seconds ago reads "%s"', (age, words) => {
  const now = at('2026-03-10T15:00');
  expect(formatMessageTime(now / 1000 - age, now)).toBe(words);
});

const RELATIVE = [
  ['2026-03-10T09:05', '2026-03-10T15:00', clock('2026-03-10T09:05')],
  ['2026-03-09T09:05', '2026-03-10T15:00', `yesterday ${clock('2026-03-09T09:05')}`],
  ['2026-03-06T09:05', '2026-03-10T15:00', `${weekday('2026-03-06')} ${clock('2026-03-06T09:05')}`],
  ['2026-03-03T09:05', '2026-03-10T15:00', `3 ${month('2026-03-03')}`],
  ['2025-12-31T09:05', '2026-03-10T15:00', `31 ${month('2025-12-31')} 2025`],
  // Sunday the 29th had only 23 hours
  ['2026-03-29T12:00', '2026-03-30T00:30', `yesterday ${clock('2026-03-29T12:00')}`],
] as const;

test.each(RELATIVE)('%s, seen at %s, reads "%s"', (then, now, words) => {
  expect(formatMessageTime(at(then) / 1000, at(now))).toBe(words);
});

const EXACT = [
  ['2026-03-10T00:01', '2026-03-10T23:59', clock('2026-03-10T00:01')],
  ['2026-03-09T23:59', '2026-03-10T00:01', `9 ${month('2026-03-09')} · ${clock('2026-03-09T23:59')}`],
  ['2025-12-31T09:05', '2026-03-10T15:00', `31 ${month('2025-12-31')} 2025 · ${clock('2025-12-31T09:05')}`],
] as const;

test.each(EXACT)('exactly: %s, seen at %s, reads "%s"', (then, now, words) => {
  expect(formatExactTime(at(then) / 1000, at(now))).toBe(words);
});
