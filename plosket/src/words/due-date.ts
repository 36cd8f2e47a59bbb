import { localDateText } from './dates.ts';

export type DateSuffix = {
  readonly title: string;
  readonly dueDate: string | null;
  /** The words that named the date, as typed. */
  readonly matchedText: string | null;
};

const WEEKDAYS = ['sunday', 'monday', 'tuesday', 'wednesday', 'thursday', 'friday', 'saturday'];
const MONTHS = [
  'january',
  'february',
  'march',
  'april',
  'may',
  'june',
  'july',
  'august',
  'september',
  'october',
  'november',
  'december',
];
const SHORT = 3;
/** Beside the first three letters of each. */
const MORE_SHORT: Readonly<Record<string, string>> = {
  tues: 'tuesday',
  thur: 'thursday',
  thurs: 'thursday',
  sept: 'september',
};

const FIRST_YEAR = 100;
const LAST_YEAR = 9999;
const MOST_DAYS_AHEAD = 2920;
const MOST_YEARS_TO_LEAP_DAY = 8;
const MOST_WORDS = 3;
const DAYS_OF_WEEK = 7;

/** Reads a date from the last words of a text, such as "Call Ann next fri". */
export function parseDateSuffix(text: string, today: Date): DateSuffix {
  if (Number.isNaN(today.getTime())) throw new TypeError('parseDateSuffix: today must be a valid Date');
  if (!isInYears(today)) throw new RangeError('parseDateSuffix: today out of Date range');
  const words = wordsOf(text);
  for (let count = Math.min(MOST_WORDS, words.length); count > 0; count--) {
    const matched = words.slice(-count);
    const date = readDate(matched.join(' ').toLowerCase(), today);
    if (!date || !isInYears(date)) continue;
    return {
      title: words.slice(0, -count).join(' '),
      dueDate: localDateText(date),
      matchedText: matched.join(' '),
    };
  }
  return { title: text.trim(), dueDate: null, matchedText: null };
}

export const wordsOf = (text: string): readonly string[] => text.split(/\s+/).filter(Boolean);

const isInYears = (date: Date) => date.getFullYear() >= FIRST_YEAR && date.getFullYear() <= LAST_YEAR;

type ReadWords = (words: readonly string[], today: Date) => Date | null;

/** The first that fits decides, also when it gives no date. */
const FORMS: readonly (readonly [RegExp, ReadWords])[] = [
  [/^(?:today|tonight)$/, (_, today) => daysFrom(today, 0)],
  [/^(?:tomorrow|tmrw)$/, (_, today) => daysFrom(today, 1)],
  [/^([a-z]+)$/, ([weekday = ''], today) => nextWeekday(weekday, today)],
  [/^(\d\d?)\/(\d\d?)$/, ([day, month], today) => nextSuchDay(Number(day), Number(month) - 1, today)],
  [/^end of month$/, (_, today) => dayOf(today.getFullYear(), today.getMonth() + 1, 0)],
  [/^next ([a-z]+)$/, ([weekday = ''], today) => weekdayOfNextWeek(weekday, today)],
  [/^in (\d+) days?$/, ([days], today) => daysAhead(Number(days), today)],
  [/^in (\d+) weeks?$/, ([weeks], today) => daysAhead(Number(weeks) * DAYS_OF_WEEK, today)],
  [/^(\d\d?) ([a-z]+)$/, ([day, month = ''], today) => nextSuchDay(Number(day), placeIn(MONTHS, month), today)],
];

function readDate(text: string, today: Date): Date | null {
  for (const [form, read] of FORMS) {
    const found = form.exec(text);
    if (found) return read(found.slice(1), today);
  }
  return null;
}

/** Below zero for what is none of these names. */
const placeIn = (names: readonly string[], word: string): number => {
  const name = Object.hasOwn(MORE_SHORT, word) ? MORE_SHORT[word] : word;
  return names.findIndex((each) => each === name || each.slice(0, SHORT) === name);
};

/** Unlike the constructor, it does not take the years before 100 for those of the last century. */
function dayOf(year: number, month: number, day: number): Date {
  const date = new Date(2000, 0, 1);
  date.setFullYear(year, month, day);
  return date;
}

const daysFrom = (today: Date, days: number) => dayOf(today.getFullYear(), today.getMonth(), today.getDate() + days);

const daysAhead = (days: number, today: Date) => (days <= MOST_DAYS_AHEAD ? daysFrom(today, days) : null);

function nextWeekday(word: string, today: Date): Date | null {
  const weekday = placeIn(WEEKDAYS, word);
  const days = (weekday - today.getDay() + DAYS_OF_WEEK) % DAYS_OF_WEEK || DAYS_OF_WEEK;
  return weekday < 0 ? null : daysFrom(today, days);
}

function weekdayOfNextWeek(word: string, today: Date): Date | null {
  const weekday = placeIn(WEEKDAYS, word);
  const fromMonday = (day: number) => (day + DAYS_OF_WEEK - 1) % DAYS_OF_WEEK;
  return weekday < 0 ? null : daysFrom(today, DAYS_OF_WEEK - fromMonday(today.getDay()) + fromMonday(weekday));
}

/** The first one that has not passed. Null for a day that its month never has. */
function nextSuchDay(day: number, month: number, today: Date): Date | null {
  if (month < 0 || month >= MONTHS.length || day < 1) return null;
  const isLeapDay = month === 1 && day === 29;
  const start = daysFrom(today, 0);
  for (let years = 0; years <= (isLeapDay ? MOST_YEARS_TO_LEAP_DAY : 1); years++) {
    const date = dayOf(today.getFullYear() + years, month, day);
    if (date.getMonth() === month && date >= start) return date;
  }
  return null;
}
