import { localDateText } from '../../words/dates.ts';

export type MonthDay = {
  /** The day, such as "2026-01-31". */
  readonly date: string;
  /** From 0 for Monday to 6 for Sunday. */
  readonly weekday: number;
};

export const WEEKDAYS = ['Monday', 'Tuesday', 'Wednesday', 'Thursday', 'Friday', 'Saturday', 'Sunday'] as const;

/** A day at noon, so that no change of the clocks leads into another one. */
function dayOf(month: string, day: number, monthsLater = 0): Date {
  const [year = 0, number = 1] = month.split('-').map(Number);
  return new Date(year, number - 1 + monthsLater, day, 12);
}

/** Months are written "2026-01". */
export const shiftMonth = (month: string, by: number): string => localDateText(dayOf(month, 1, by)).slice(0, 7);

export function monthDays(month: string): readonly MonthDay[] {
  const count = dayOf(month, 0, 1).getDate();
  return Array.from({ length: count }, (_, index) => {
    const day = dayOf(month, index + 1);
    return { date: localDateText(day), weekday: (day.getDay() + 6) % 7 };
  });
}
