const FORMS = {
  clock: { hour: '2-digit', minute: '2-digit' },
  month: { month: 'short' },
  weekday: { weekday: 'short' },
  wholeWeekday: { weekday: 'long' },
  wholeMonth: { month: 'long' },
  full: { dateStyle: 'full', timeStyle: 'short' },
} as const;

/** Each is made at first use, which takes the engine some milliseconds. */
const formats = new Map<keyof typeof FORMS, Intl.DateTimeFormat>();

function inWords(form: keyof typeof FORMS, date: Date): string {
  const format = formats.get(form) ?? new Intl.DateTimeFormat(undefined, FORMS[form]);
  formats.set(form, format);
  return format.format(date);
}

/** When it was: the time of day, with the day unless it is today. */
export function formatExactTime(seconds: number, nowMs: number): string {
  const then = new Date(seconds * 1000);
  const now = new Date(nowMs);
  const clock = inWords('clock', then);
  return isSameDay(then, now) ? clock : `${dayOf(then, now)} · ${clock}`;
}

export const formatClock = (seconds: number): string => inWords('clock', new Date(seconds * 1000));

/** For a line above everything that was said on a day. */
export function formatDay(seconds: number, nowMs: number): string {
  const then = new Date(seconds * 1000);
  const now = new Date(nowMs);
  if (isSameDay(then, now)) return 'Today';
  if (isDayBefore(then, now)) return 'Yesterday';
  const day = `${inWords('wholeWeekday', then)} ${then.getDate()} ${inWords('wholeMonth', then)}`;
  return then.getFullYear() === now.getFullYear() ? day : `${day} ${then.getFullYear()}`;
}

const DAY_MS = 24 * 60 * 60 * 1000;

/** The same as short as can be. */
export function dayLabel(seconds: number, nowMs: number): string {
  const then = new Date(seconds * 1000);
  const now = new Date(nowMs);
  const [begin, today] = [then, now].map((date) => new Date(date).setHours(0, 0, 0, 0)) as [number, number];
  // rounded: when clocks change, a day has an hour more or less
  const days = Math.round((today - begin) / DAY_MS);
  if (days <= 0) return 'Today';
  if (days === 1) return 'Yesterday';
  return days < 7 ? inWords('weekday', then) : dayOf(then, now);
}

export const formatFullTime = (seconds: number): string => inWords('full', new Date(seconds * 1000));

export const isSameDay = (a: Date, b: Date): boolean =>
  a.getDate() === b.getDate() && a.getMonth() === b.getMonth() && a.getFullYear() === b.getFullYear();

/** By the calendar: when clocks change, 24 hours ago may be two days ago. */
const isDayBefore = (then: Date, now: Date) =>
  isSameDay(then, new Date(now.getFullYear(), now.getMonth(), now.getDate() - 1));

function dayOf(then: Date, now: Date): string {
  const day = `${then.getDate()} ${inWords('month', then)}`;
  return then.getFullYear() === now.getFullYear() ? day : `${day} ${then.getFullYear()}`;
}
