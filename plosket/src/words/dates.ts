/** Due dates are days of the calendar, such as "2026-01-31", wherever somebody is. */

const DAY = /^(\d{4})-(\d\d)-(\d\d)$/;
const DAY_MS = 24 * 60 * 60 * 1000;

const SHORT: Intl.DateTimeFormatOptions = { weekday: 'short', day: 'numeric', month: 'short' };

const formats = new Map<string, Intl.DateTimeFormat>();

/** Such as "Sat 31 Jan". Null for what is no date. */
export function formatDueDate(date: string, options: Intl.DateTimeFormatOptions = SHORT): string | null {
  const time = utcTime(date);
  if (time === null) return null;
  const key = JSON.stringify(options);
  const format = formats.get(key) ?? new Intl.DateTimeFormat('en-GB', { ...options, timeZone: 'UTC' });
  formats.set(key, format);
  return format
    .format(time)
    .replace(',', '')
    .replace(/\bSept\b/, 'Sep');
}

/** How many days there are from one to the other: below zero for one that has passed. Null for what is no date. */
export function daysUntil(date: string, today: string): number | null {
  const [then, now] = [utcTime(date), utcTime(today)];
  // by the calendar: a day on which clocks change has no 24 hours
  return then === null || now === null ? null : Math.round((then - now) / DAY_MS);
}

export const localDateText = (date: Date): string =>
  [
    String(date.getFullYear()).padStart(4, '0'),
    ...[date.getMonth() + 1, date.getDate()].map((part) => String(part).padStart(2, '0')),
  ].join('-');

function utcTime(date: string): number | null {
  const parts = DAY.exec(date)?.slice(1).map(Number);
  if (!parts) return null;
  const [year, month, day] = parts as [number, number, number];
  // `Date.UTC` takes the years before 100 for those of the last century
  return new Date(0).setUTCFullYear(year, month - 1, day);
}
