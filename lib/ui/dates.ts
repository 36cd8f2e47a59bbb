import type { Seconds } from '../flow/clock.ts';

/** Written by hand, because the engine's own formats take longer to load than a whole list of rooms. */
const WEEKDAYS = 'Sunday Monday Tuesday Wednesday Thursday Friday Saturday'.split(' ');
const MONTHS = 'January February March April May June July August September October November December'.split(' ');
const SHORT = 3;

const weekdayOf = (date: Date) => WEEKDAYS[date.getDay()] ?? '';
const monthOf = (date: Date) => MONTHS[date.getMonth()] ?? '';
const withYear = (day: string, then: Date, now: Date) =>
  then.getFullYear() === now.getFullYear() ? day : `${day} ${then.getFullYear()}`;

/** A date such as "3 Mar", or "31 Dec 2025" in another year. */
const shortDay = (then: Date, now: Date) => withYear(`${then.getDate()} ${monthOf(then).slice(0, SHORT)}`, then, now);

/** A date such as "Tuesday 3 March". */
const longDay = (then: Date) => `${weekdayOf(then)} ${then.getDate()} ${monthOf(then)}`;

const DAY_MS = 24 * 60 * 60 * 1000;

/** Counts calendar days: when clocks change, 24 hours ago may be two days ago. */
const dayNumber = (date: Date) => Date.UTC(date.getFullYear(), date.getMonth(), date.getDate()) / DAY_MS;

export const isSameDay = (a: Date, b: Date): boolean => dayNumber(a) === dayNumber(b);

let clockFormat: Intl.DateTimeFormat | null = null;

/** The time of day in the format of the person's region. */
export function formatClock(seconds: Seconds): string {
  clockFormat ??= new Intl.DateTimeFormat(undefined, { hour: 'numeric', minute: '2-digit' });
  return clockFormat.format(seconds * 1000);
}

/** A date such as "3 March 2026". */
export function formatDate(seconds: Seconds): string {
  const then = new Date(seconds * 1000);
  return `${formatDayOfYear(seconds)} ${then.getFullYear()}`;
}

/** A date such as "3 March". */
export function formatDayOfYear(seconds: Seconds): string {
  const then = new Date(seconds * 1000);
  return `${then.getDate()} ${monthOf(then)}`;
}

/** The time of day, with the date unless it is today. */
export function formatExactTime(seconds: Seconds, nowMs: number): string {
  const then = new Date(seconds * 1000);
  const now = new Date(nowMs);
  return isSameDay(then, now) ? formatClock(seconds) : `${shortDay(then, now)} · ${formatClock(seconds)}`;
}

export function formatFullTime(seconds: Seconds): string {
  const then = new Date(seconds * 1000);
  return `${longDay(then)} ${then.getFullYear()}, ${formatClock(seconds)}`;
}

/** The heading above the messages of a day. */
export function formatDay(seconds: Seconds, nowMs: number): string {
  const then = new Date(seconds * 1000);
  const now = new Date(nowMs);
  const daysAgo = dayNumber(now) - dayNumber(then);
  if (daysAgo === 0) return 'Today';
  return daysAgo === 1 ? 'Yesterday' : withYear(longDay(then), then, now);
}

/** The shortest form of a day, or null for today. */
export function earlierDay(seconds: Seconds, nowMs: number): string | null {
  const then = new Date(seconds * 1000);
  const now = new Date(nowMs);
  const daysAgo = dayNumber(now) - dayNumber(then);
  // the sender's clock may be ahead
  if (daysAgo <= 0) return null;
  if (daysAgo === 1) return 'Yesterday';
  return daysAgo < WEEKDAYS.length ? weekdayOf(then).slice(0, SHORT) : shortDay(then, now);
}

export const dayLabel = (seconds: Seconds, nowMs: number): string => earlierDay(seconds, nowMs) ?? 'Today';

/** For a row of a list: the time of day, or the date of another day. */
export const formatShortTime = (seconds: Seconds, nowMs: number): string =>
  earlierDay(seconds, nowMs) ?? formatClock(seconds);
