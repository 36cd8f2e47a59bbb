/** By hand: the engine's own formats take longer to load than a whole list of rooms. */
const WEEKDAYS = 'Sunday Monday Tuesday Wednesday Thursday Friday Saturday'.split(' ');
const MONTHS = 'January February March April May June July August September October November December'.split(' ');
const SHORT = 3;

const weekdayOf = (date: Date) => WEEKDAYS[date.getDay()] ?? '';
const monthOf = (date: Date) => MONTHS[date.getMonth()] ?? '';
const withYear = (day: string, then: Date, now: Date) =>
  then.getFullYear() === now.getFullYear() ? day : `${day} ${then.getFullYear()}`;

/** Such as "3 Mar", or "31 Dec 2025" in another year. */
const shortDay = (then: Date, now: Date) => withYear(`${then.getDate()} ${monthOf(then).slice(0, SHORT)}`, then, now);

/** Such as "Tuesday 3 March". */
const longDay = (then: Date) => `${weekdayOf(then)} ${then.getDate()} ${monthOf(then)}`;

const DAY_MS = 24 * 60 * 60 * 1000;

/** By the calendar: when clocks change, 24 hours ago may be two days ago. */
const dayNumber = (date: Date) => Date.UTC(date.getFullYear(), date.getMonth(), date.getDate()) / DAY_MS;

export const isSameDay = (a: Date, b: Date): boolean => dayNumber(a) === dayNumber(b);

let clockFormat: Intl.DateTimeFormat | null = null;

/** The time of day, as people write it where the person lives. */
export function formatClock(seconds: number): string {
  clockFormat ??= new Intl.DateTimeFormat(undefined, { hour: 'numeric', minute: '2-digit' });
  return clockFormat.format(seconds * 1000);
}

/** Such as "3 March 2026". */
export function formatDate(seconds: number): string {
  const then = new Date(seconds * 1000);
  return `${formatDayOfYear(seconds)} ${then.getFullYear()}`;
}

/** Such as "3 March". */
export function formatDayOfYear(seconds: number): string {
  const then = new Date(seconds * 1000);
  return `${then.getDate()} ${monthOf(then)}`;
}

/** When it was: the time of day, with the day unless it is today. */
export function formatExactTime(seconds: number, nowMs: number): string {
  const then = new Date(seconds * 1000);
  const now = new Date(nowMs);
  return isSameDay(then, now) ? formatClock(seconds) : `${shortDay(then, now)} · ${formatClock(seconds)}`;
}

export function formatFullTime(seconds: number): string {
  const then = new Date(seconds * 1000);
  return `${longDay(then)} ${then.getFullYear()}, ${formatClock(seconds)}`;
}

/** For a line above everything that was said on a day. */
export function formatDay(seconds: number, nowMs: number): string {
  const then = new Date(seconds * 1000);
  const now = new Date(nowMs);
  const daysAgo = dayNumber(now) - dayNumber(then);
  if (daysAgo === 0) return 'Today';
  return daysAgo === 1 ? 'Yesterday' : withYear(longDay(then), then, now);
}

/** The same as short as can be, or null for today. */
export function earlierDay(seconds: number, nowMs: number): string | null {
  const then = new Date(seconds * 1000);
  const now = new Date(nowMs);
  const daysAgo = dayNumber(now) - dayNumber(then);
  // somebody's clock may be ahead
  if (daysAgo <= 0) return null;
  if (daysAgo === 1) return 'Yesterday';
  return daysAgo < WEEKDAYS.length ? weekdayOf(then).slice(0, SHORT) : shortDay(then, now);
}

export const dayLabel = (seconds: number, nowMs: number): string => earlierDay(seconds, nowMs) ?? 'Today';

/** For a row of a list: the time of day, or else the day. */
export const formatShortTime = (seconds: number, nowMs: number): string =>
  earlierDay(seconds, nowMs) ?? formatClock(seconds);
