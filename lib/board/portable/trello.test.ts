import { expect, test } from 'vitest';
import { convertTrelloBoard } from './trello.ts';

const card = (changes: object = {}) => ({
  id: 'c1',
  name: 'Buy tea',
  idList: 'l1',
  pos: 1,
  dateLastActivity: '2024-03-01T10:00:00.000Z',
  ...changes,
});

const board = (changes: object = {}) => ({
  id: 'b1',
  name: 'Tea',
  lists: [{ id: 'l1', name: 'To do', pos: 1 }],
  cards: [card()],
  ...changes,
});

const convert = (value: unknown) => convertTrelloBoard(JSON.stringify(value));

test('a Trello board becomes an export, and the person reads what stays behind', () => {
  const { source, warnings } = convert(
    board({
      closed: true,
      lists: [
        { id: 'l2', name: 'Old', pos: 5, closed: true },
        { id: 'l3', name: 'Doing', pos: 2.5 },
        { id: 'l1', name: 'To do', pos: 2.5 },
      ],
      labels: [
        { id: 'g1', name: '', color: 'orange' },
        { id: 'g2', name: 'Soon', color: 'teal_dark' },
        { id: 'g3', name: 'Plain', color: null },
      ],
      members: [
        { id: 'm1', fullName: 'Ann', username: 'ann1' },
        { id: 'm2', fullName: '', username: 'ben1' },
      ],
      checklists: [
        {
          id: 'k1',
          idCard: 'c1',
          name: 'Shop',
          checkItems: [
            { id: 'i2', name: 'Milk', state: 'complete', pos: 2 },
            { id: 'i1', name: 'Tea', state: 'incomplete', pos: 1, due: '2024-01-01' },
          ],
        },
      ],
      actions: [
        {
          id: 'a2',
          type: 'commentCard',
          date: '2024-01-02T00:00:00.000Z',
          data: { card: { id: 'c1' }, text: 'Later' },
          memberCreator: { id: 'm9' },
        },
        {
          id: 'a1',
          type: 'commentCard',
          date: '2024-01-01T00:00:00.000Z',
          data: { card: { id: 'c1' }, text: 'First' },
          memberCreator: { id: 'm1', fullName: 'Ann' },
        },
        { id: 'a3', type: 'updateCard' },
      ],
      cards: [
        card({ id: 'c2', idList: 'l2', pos: 9 }),
        card({
          desc: 'Green',
          due: '2024-02-29T12:30:00.000Z',
          start: '2024-02-01',
          dueComplete: true,
          idLabels: ['g1'],
          idMembers: ['m1', 'm7'],
          idChecklists: ['k1'],
          attachments: [
            { id: 'f1', name: 'A link', bytes: null, mimeType: '', date: '2024-01-01T00:00:00.000Z' },
            { id: 'f2', name: 'tea.png', bytes: 12, mimeType: 'image/png', date: null },
          ],
        }),
      ],
    }),
  );
  expect(source).toEqual({
    format: 'plosket-board-export',
    version: 1,
    exportedAt: 0,
    board: { id: 'trello-b1', name: 'Tea' },
    columns: [
      { id: 'l1', name: 'To do', order: '00000001', isDone: false, archived: false },
      { id: 'l3', name: 'Doing', order: '00000002', isDone: false, archived: false },
      { id: 'l2', name: 'Old', order: '00000003', isDone: false, archived: true },
    ],
    labels: [
      { id: 'g1', name: 'orange', color: 'amber', archived: false },
      { id: 'g2', name: 'Soon', color: 'yellow', archived: false },
      { id: 'g3', name: 'Plain', color: 'yellow', archived: false },
    ],
    members: [
      { id: 'm1', name: 'Ann' },
      { id: 'm2', name: 'ben1' },
    ],
    cards: [
      {
        id: 'c1',
        title: 'Buy tea',
        description: 'Green',
        status: 'l1',
        order: '00000001',
        assignees: ['m1', 'm7'],
        labels: ['g1'],
        dueDate: '2024-02-29',
        paper: null,
        checklist: [
          { id: 'k1_i1', text: 'Shop: Tea', done: false, order: '00000001' },
          { id: 'k1_i2', text: 'Shop: Milk', done: true, order: '00000002' },
        ],
        history: [
          { id: 'a1', author: 'Ann (m1)', text: 'First', at: Date.UTC(2024, 0, 1), kind: 'comment' },
          { id: 'a2', author: 'Unknown (m9)', text: 'Later', at: Date.UTC(2024, 0, 2), kind: 'comment' },
        ],
        files: [
          { id: 'f1', name: 'A link', type: 'application/octet-stream', size: 0, addedAt: Date.UTC(2024, 0, 1) },
          { id: 'f2', name: 'tea.png', type: 'image/png', size: 12, addedAt: 0 },
        ],
        archived: false,
        createdAt: 0,
        updatedAt: Date.UTC(2024, 2, 1, 10),
      },
      expect.objectContaining({ id: 'c2', order: '00000002', archived: true }),
    ],
  });
  expect(warnings.slice(5).map((warning) => warning.split(' ').slice(0, 4).join(' '))).toEqual([
    'The source board is',
    'Trello label colours are',
    'Due timestamps are converted',
    'Start dates are not',
    'Trello dueComplete is not',
    'Some assigned source members',
    'Checklist item due dates',
  ]);
  expect(convert(board()).warnings).toHaveLength(5);
});

test.each([
  ['green_dark', 'green'],
  ['sky_light', 'blue'],
  ['black_light', 'violet'],
  ['orange_dark', 'amber'],
  ['dark', 'yellow'],
])('a label in %s becomes %s', (color, closest) => {
  const { source, warnings } = convert(board({ labels: [{ id: 'g1', name: 'Soon', color }] }));
  expect(source.labels[0]?.color).toBe(closest);
  expect(warnings).toContain('Trello label colours are mapped to the closest Plosket colour.');
});

test('the reader says what is wrong with any other file', () => {
  const refused: [unknown, string][] = [
    [[], 'object'],
    [{}, 'array limit'],
    [board({ lists: [{ id: 'l1', name: 'To do', pos: '1' }] }), 'position'],
    [board({ lists: [{ id: 'l1', name: 'To do', pos: 1, closed: true }] }), 'at least one open list is required'],
    [board({ labels: [{ id: 'g' }, { id: 'g' }] }), 'duplicate ID'],
    [board({ name: undefined }), 'text limit'],
    [board({ id: 'b 1' }), 'ID'],
    [board({ cards: [card({ idList: 'l9' })] }), 'card list reference'],
    [board({ cards: [card({ due: '2023-02-29' })] }), 'due date'],
    [board({ cards: [card({ idMembers: 'm1' })] }), 'ID array'],
    [board({ cards: [card({ idChecklists: ['k1'] })] }), 'checklist reference'],
    [board({ cards: [card({ attachments: [{ id: 'f', name: 'f', bytes: -1 }] })] }), 'file size'],
    [board({ cards: [card({ dateLastActivity: 'yesterday' })] }), 'timestamp'],
    [board({ cards: [card({ closed: 'no' })] }), 'boolean'],
  ];
  for (const [value, reason] of refused) {
    expect(() => convert(value), reason).toThrow(`Invalid Trello export: ${reason}`);
  }
  expect(() => convertTrelloBoard('{')).toThrow('Invalid Trello export: JSON');
});
