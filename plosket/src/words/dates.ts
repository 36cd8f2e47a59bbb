/** The form of a due date: a day of the calendar such as "2026-01-31", in every time zone. */

const DAY = /^(\d{4})-(\d\d)-(\d\d)$/;
const DAY_MS = 24 * 60 * 60 * 1000;

const SHORT: Intl.DateTimeFormatOptions = { weekday: 'short', day: 'numeric', month: 'short' };

const formats = new Map<string, Intl.DateTimeFormat>();

/** The date as people read it, such as "Sat 31 Jan". Null for a text that is no date. */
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

/** The number of days from one date to the other, below zero for a day in the past. Null when a text is no date. */
export function daysUntil(date: string, today: string): number | null {
  const [then, now] = [utcTime(date), utcTime(today)];
  // counted by the calendar: a day on which clocks change does not have 24 hours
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
  // `Date.UTC` takes the years before 100 for those of the 20th century
  return new Date(0).setUTCFullYear(year, month - 1, day);
}
