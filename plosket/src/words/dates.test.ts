/*
 * Checks that dates written as text are formatted and counted as whole days, and that malformed
 * ones give null.
 */
import { expect, test } from 'vitest';
import { daysUntil, formatDueDate, localDateText } from './dates.ts';

test('due dates are days of the calendar, whatever clocks do', () => {
  expect(formatDueDate('2027-09-03')).toBe('Fri 3 Sep');
  // February 2024 has 29 days, so the 30th runs over into 1 March.
  expect(formatDueDate('2024-02-30', { day: 'numeric', month: 'long' })).toBe('1 March');
  expect(formatDueDate('2027-9-3')).toBeNull();
  // clocks change on the last Sunday of March
  expect(daysUntil('2027-03-29', '2027-03-27')).toBe(2);
  expect(daysUntil('2026-12-31', '2027-01-01')).toBe(-1);
  expect(daysUntil('soon', '2027-01-01')).toBeNull();
  expect(localDateText(new Date(2027, 0, 1))).toBe('2027-01-01');
});
