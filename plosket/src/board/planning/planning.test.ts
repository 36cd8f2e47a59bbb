/*
 * Checks the filter, the sorting and the arithmetic of months as plain functions, without a page.
 * The helpers card and list fill in whatever a case does not care about, and the results are
 * compared by id, which is also the title of the card.
 */
import { expect, test } from 'vitest';
import type { CardSnapshot } from '../../../../lib/board/view.ts';
import type { ShownList } from '../shown-board.ts';
import { type CardFilter, matchesFilter, NO_FILTER } from './filter.ts';
import { monthDays, shiftMonth } from './month.ts';
import { sortCards } from './sort.ts';

/**
 * Two different keys of 64 characters each.
 */
const [ANN, BEN] = ['a', 'b'].map((digit) => digit.repeat(64)) as [string, string];

/**
 * The given fields come last and so replace the defaults.
 */
const card = (id: string, fields: Partial<CardSnapshot> = {}): CardSnapshot => ({
  id,
  title: id,
  description: '',
  status: 'todo',
  order: '5',
  assignees: [],
  labels: [],
  dueDate: null,
  paper: null,
  checklist: [],
  comments: [],
  activity: [],
  attachments: [],
  archived: false,
  createdAt: 0,
  updatedAt: 0,
  ...fields,
});

const list = (id: string, cards: readonly CardSnapshot[]): ShownList => ({
  id,
  name: id,
  order: '5',
  isDone: false,
  archived: false,
  cards,
});

test('a card matches one choice of each group, and every word', () => {
  const cards = [
    card('Weekly plan', { dueDate: '2026-12-30', assignees: [ANN] }),
    card('Soup', { description: 'Plan it', labels: ['w'], dueDate: '2026-12-29' }),
    card('Poster', { assignees: [BEN], labels: ['w'], dueDate: '2027-01-02' }),
    card('Music'),
  ];
  const board = {
    person: ANN,
    labels: new Map([['w', { id: 'w', name: 'week', color: 'blue', archived: false }]]),
    members: [{ pubkey: BEN, name: 'Ben' }],
    today: '2026-12-30',
  };
  // Groups that a case does not name come from NO_FILTER and ask for nothing.
  const shown = (filter: Partial<CardFilter>) =>
    cards.filter((each) => matchesFilter(each, { ...NO_FILTER, ...filter }, board)).map(({ id }) => id);

  // Words may be met in different places: Soup has “plan” in its description and “week” as its
  // label, and Poster is found by the name of Ben and the year of its date. The last case is empty
  // because the only card of Ben has a date.
  for (const [filter, expected] of [
    [{}, ['Weekly plan', 'Soup', 'Poster', 'Music']],
    [{ query: '  Plan   WEEK ' }, ['Weekly plan', 'Soup']],
    [{ query: 'ben 2027' }, ['Poster']],
    [{ assignees: ['me', 'unassigned'] }, ['Weekly plan', 'Soup', 'Music']],
    [{ assignees: ['me', 'unassigned'], labels: ['w'] }, ['Soup']],
    [{ due: ['today'] }, ['Weekly plan']],
    [{ due: ['overdue', 'upcoming'] }, ['Soup', 'Poster']],
    [{ due: ['none'], assignees: [BEN] }, []],
  ] as const) {
    expect(shown(filter), JSON.stringify(filter)).toEqual(expected);
  }
});

test('cards without a date come last, and equal ones stand as on the board', () => {
  const lists = [
    list('first', [card('b', { order: '7' }), card('ä', { order: '6', dueDate: '2026-12-30' })]),
    list('second', [card('a', { order: '1' }), card('c', { dueDate: '2026-12-30' })]),
  ];
  const order = (sort: 'board' | 'title' | 'due') =>
    sortCards(lists, sort)
      .map(({ id }) => id)
      .join('');
  // On the board each list is sorted by its own order: ä (6) before b (7), then a (1) before c
  // (5). By title, ä stands next to a. By date, ä and c share a day and keep the order of the
  // board, as do b and a, which have none.
  expect([order('board'), order('title'), order('due')]).toEqual(['äbac', 'aäbc', 'äcba']);
});

test('a month has its days, each below its weekday', () => {
  // This month begins on a Sunday, which getDay calls 0: (0 + 6) % 7 = 6. It ends on a Saturday:
  // (6 + 6) % 7 = 5.
  const days = monthDays('2026-02');
  expect([days.length, days[0], days.at(-1)]).toEqual([
    28,
    { date: '2026-02-01', weekday: 6 },
    { date: '2026-02-28', weekday: 5 },
  ]);
  // Steps over the end of a year in both directions, and a February with a leap day.
  expect([shiftMonth('2026-12', 1), shiftMonth('2026-01', -1), monthDays('2028-02').length]).toEqual([
    '2027-01',
    '2025-12',
    29,
  ]);
});
