import { describe, expect, test } from 'vitest';
import { parseDateSuffix } from './due-date.ts';
import { parseQuickAdd } from './quick-add.ts';

const WEDNESDAY = new Date(2026, 11, 30, 15);
const FRIDAY = new Date(2027, 0, 1);
const SUNDAY = new Date(2027, 0, 3);

describe('a date at the end of a title', () => {
  test.each([
    ['Buy milk Tomorrow', WEDNESDAY, 'Buy milk', '2026-12-31'],
    ['Call Ann fri', WEDNESDAY, 'Call Ann', '2027-01-01'],
    ['Call Ann next fri', WEDNESDAY, 'Call Ann', '2027-01-08'],
    ['Water plants fri', FRIDAY, 'Water plants', '2027-01-08'],
    ['Call next mon', SUNDAY, 'Call', '2027-01-04'],
    ['Plan Wed', WEDNESDAY, 'Plan', '2027-01-06'],
    ['Skis 29 feb', WEDNESDAY, 'Skis', '2028-02-29'],
    ['Bins 29 dec', WEDNESDAY, 'Bins', '2027-12-29'],
    ['Tax 30 sept', WEDNESDAY, 'Tax', '2027-09-30'],
    ['Rent end of month', WEDNESDAY, 'Rent', '2026-12-31'],
    ['Dentist 3/4', WEDNESDAY, 'Dentist', '2027-04-03'],
    ['Trip in 2 weeks', WEDNESDAY, 'Trip', '2027-01-13'],
    ['Trip in 0 days', WEDNESDAY, 'Trip', '2026-12-30'],
    ['tomorrow', WEDNESDAY, '', '2026-12-31'],
    ['Report 31 apr', WEDNESDAY, 'Report 31 apr', null],
    ['Call 1/13', WEDNESDAY, 'Call 1/13', null],
    ['Trip in 2921 days', WEDNESDAY, 'Trip in 2921 days', null],
    ['Trip in 9 years', WEDNESDAY, 'Trip in 9 years', null],
    ['Next month', WEDNESDAY, 'Next month', null],
  ])('%s', (text, today, title, dueDate) => {
    expect(parseDateSuffix(text, today)).toMatchObject({ title, dueDate });
  });
});

describe('one line for a new card', () => {
  const member = (name: string) => ({ pubkey: name.toLowerCase(), name });
  const today = WEDNESDAY;
  const members = ['Alice', 'Albert', 'Ben'].map(member);
  const labels = [{ id: 'urgent', name: 'Urgent' }];

  test('names people, labels and a day, in any order', () => {
    const line = 'Buy #urgent milk @be #Shop #shop tomorrow @al';
    expect(parseQuickAdd(line, { today, members, labels })).toEqual({
      title: 'Buy milk @al',
      dueDate: '2026-12-31',
      assignees: ['ben'],
      labelIds: ['urgent'],
      newLabels: ['Shop'],
      ambiguousMembers: [{ token: '@al', count: 2 }],
      dateToken: 'tomorrow',
    });
  });

  test.each([
    ['a declined date', 'Buy # tomorrow', { ignoreDate: true }],
    ['declined words', 'Buy # @ben tomorrow', { ignoreTokens: ['@BEN', 'tomorrow'] }],
  ])('keeps %s in the title', (_, line, declined) => {
    const found = parseQuickAdd(line, { today, members, labels, ...declined });
    expect(found).toMatchObject({ title: line, assignees: [], dueDate: null });
  });
});
