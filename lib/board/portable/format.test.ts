import { expect, test } from 'vitest';
import { isCalendarDate } from '../document/calendar-date.ts';
import { parsePortableBoardExport } from './format.ts';
import { cardWith, exportWith } from './portable-fixture.ts';

const parse = (value: unknown) => parsePortableBoardExport(JSON.stringify(value));

test('an export is read, and given in its own order', () => {
  const whole = exportWith();
  const turned = Object.fromEntries(Object.entries(whole).reverse());
  expect(JSON.stringify(parse(turned))).toBe(JSON.stringify(whole));
  const bare = exportWith({ labels: [], members: [], cards: [] });
  expect(parse(bare)).toEqual(bare);
});

test('the reader says what is wrong with any other file', () => {
  const column = { id: 'todo', name: 'To do', order: '1', isDone: false, archived: false };
  const entry = { id: 'word', author: 'ann', text: 'Soon', at: 1000, kind: 'comment' };
  const file = { id: 'file', name: 'tea.png', type: 'image/png', size: 12, addedAt: 2000 };
  const withCard = (changes: object) => exportWith({ cards: [cardWith(changes)] });
  const refused: [unknown, string][] = [
    [[], 'expected an object'],
    [{ ...exportWith(), more: 1 }, 'unexpected or missing fields'],
    [exportWith({ version: 2 }), 'format or version'],
    [exportWith({ board: { id: 'tea', name: 'Tea', key: '' } }), 'unexpected or missing fields'],
    [exportWith({ columns: Array(65).fill(column) }), 'array limit'],
    [exportWith({ columns: [column, column] }), 'duplicate IDs'],
    [exportWith({ columns: [{ ...column, archived: true }] }), 'at least one live column is required'],
    [exportWith({ columns: [{ ...column, archived: 0 }] }), 'boolean'],
    [exportWith({ members: Array(2).fill({ id: 'ann', name: 'Ann' }) }), 'duplicate members'],
    [exportWith({ members: [{ id: 'f'.repeat(81), name: 'Ann' }] }), 'string limit'],
    [exportWith({ members: [{ id: 'a b', name: 'Ann' }] }), 'identifier'],
    [exportWith({ cards: [cardWith(), cardWith()] }), 'duplicate IDs'],
    [withCard({ status: 'done' }), 'unresolved column or label'],
    [withCard({ labels: ['home'] }), 'unresolved column or label'],
    [withCard({ assignees: ['ann', 'ann'] }), 'duplicate label or assignee'],
    [withCard({ dueDate: '2023-02-29' }), 'date'],
    [withCard({ dueDate: '2024-02-290' }), 'string limit'],
    [withCard({ paper: 'red' }), 'paper colour'],
    [withCard({ description: null }), 'string limit'],
    [withCard({ history: [{ ...entry, id: '', kind: 'note' }] }), 'history kind'],
    [withCard({ history: [{ ...entry, at: 8.64e15 + 1 }] }), 'timestamp range'],
    ...[1.5, -1, 2 ** 53].map((size): [unknown, string] => [
      withCard({ files: [{ ...file, size }] }),
      'non-negative integer',
    ]),
  ];
  for (const [value, reason] of refused) {
    expect(() => parse(value), reason).toThrow(`Invalid board export: ${reason}`);
  }
  expect(() => parsePortableBoardExport('{')).toThrow('Invalid board export: JSON');
});

test('a file has 10 MiB at most, in characters and in bytes', () => {
  const most = 10 * 1024 * 1024;
  expect(() => parsePortableBoardExport(' '.repeat(most))).toThrow('JSON');
  for (const text of [' '.repeat(most + 1), '€'.repeat(5_000_000)]) {
    expect(() => parsePortableBoardExport(text)).toThrow('10 MiB byte limit');
  }
});

test('knows which days there are', () => {
  const days = ['2024-02-29', '2023-02-29', '2024-04-31', '0100-01-01', '0099-12-31', '2024-2-3', '2024-13-01', ''];
  expect(days.filter(isCalendarDate)).toEqual(['2024-02-29', '0100-01-01']);
});
