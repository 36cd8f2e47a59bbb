import { describe, expect, test } from 'vitest';
import * as Y from 'yjs';
import type { BoardCommand } from '../commands.ts';
import { ANN, createDevices, createSeededBoard, exchange, type TestBoard } from './board-fixture.ts';
import { addActivity, addAttachment, attachmentState } from './card-details.ts';
import { getRecord } from './cards.ts';
import { getColumn, listColumns } from './columns.ts';
import { listLabels } from './labels.ts';
import { memberNames } from './meta.ts';
import { byOrder } from './order-keys.ts';
import { contentKey, createBoardReader } from './read-board.ts';
import { runBoardCommand } from './run-command.ts';

const NOWHERE = { before: null, after: null };

const run = (board: TestBoard, command: BoardCommand) => runBoardCommand(board, command) as string;

const addCard = (board: TestBoard, id: string, status = 'todo') =>
  run(board, { type: 'createRecord', input: { id, status, title: id } });

/** The cards of a column as they are shown. */
const cardsIn = (board: TestBoard, column: string) =>
  createBoardReader()(board)
    .records.filter(({ status, archived }) => status === column && !archived)
    .sort(byOrder)
    .map(({ id }) => id)
    .join(' ');

const stateOf = ({ doc, records }: TestBoard) => [Y.encodeStateVector(doc), records.toJSON()];

test('a card is written as it was given, and each command is one edit', () => {
  const board = createSeededBoard();
  const input = { id: 'tea', now: 7, status: 'todo', title: 'Tea', assignees: [ANN], labels: ['hot'], starter: true };
  expect(run(board, { type: 'createRecord', input })).toBe('tea');
  const item = run(board, { type: 'checklistAdd', recordId: 'tea', text: 'Boil' });
  run(board, { type: 'checklistToggle', recordId: 'tea', itemId: item });
  const comment = run(board, { type: 'addComment', recordId: 'tea', authorPubkey: ANN, text: 'Soon' });
  run(board, { type: 'removeRecordLabel', id: 'tea', labelId: 'hot' });
  run(board, { type: 'updateRecordFields', id: 'tea', patch: { dueDate: '2026-01-31', paper: 'pink' } });

  expect(board.edits).toHaveLength(7);
  expect(getRecord(board, 'tea')).toEqual({
    id: 'tea',
    title: 'Tea',
    description: '',
    status: 'todo',
    order: '5',
    assignees: [ANN],
    labels: [],
    dueDate: '2026-01-31',
    paper: 'pink',
    checklist: [{ id: item, text: 'Boil', done: true, order: '5' }],
    comments: [{ id: comment, authorPubkey: ANN, text: 'Soon', createdAt: 1000 }],
    activity: [],
    attachments: [],
    archived: false,
    createdAt: 7,
    updatedAt: 1000,
  });
  expect(createBoardReader()(board)).toMatchObject({ name: 'Tea', starterCardIds: ['tea'] });
});

describe('refuses, and writes nothing', () => {
  const longName = 'x'.repeat(81);
  test.each<[BoardCommand, string]>([
    [{ type: 'addAttachment' } as never, 'unknown board command: addAttachment'],
    [{ type: 'toString' } as never, 'unknown board command: toString'],
    [{ type: 'setMemberName', pubkey: ANN, name: longName }, 'Invalid member name'],
    [{ type: 'setMemberName', pubkey: 'ann', name: 'Ann' }, 'Invalid member name'],
    [{ type: 'updateLabel', id: 'hot', name: 'x'.repeat(61), color: 'red' }, 'Invalid label'],
    [{ type: 'updateLabel', id: 'cold', name: 'Cold', color: 'red' }, 'Invalid label'],
    [{ type: 'archiveLabel', id: 'cold' }, 'no such label: cold'],
    [{ type: 'renameColumn', id: 'gone', name: 'Gone' }, 'no such column: gone'],
    [{ type: 'reorderColumn', id: 'todo', before: 'gone', after: null }, 'no such column: gone'],
    [{ type: 'createRecord', input: { status: 'gone', title: '' } }, 'no such column: gone'],
    [{ type: 'updateRecordFields', id: 'gone', patch: {} }, 'no such record: gone'],
    [{ type: 'updateRecordFields', id: 'tea', patch: { title: 'T', paper: 'red' as never } }, 'unknown paper: red'],
    [{ type: 'checklistToggle', recordId: 'tea', itemId: 'x' }, 'no such checklist item: x'],
    [{ type: 'removeAttachment', recordId: 'tea', id: 'x' }, 'no such attachment: x'],
  ])('%j', (command, error) => {
    const board = createSeededBoard();
    run(board, { type: 'addLabel', name: 'Hot', color: 'red' });
    addCard(board, 'tea');
    const before = stateOf(board);
    expect(() => run(board, command)).toThrow(error);
    expect(stateOf(board)).toEqual(before);
  });
});

test('names and labels are trimmed', () => {
  const board = createSeededBoard();
  run(board, { type: 'setMemberName', pubkey: ANN, name: ' Ann ' });
  expect(memberNames(board)).toEqual({ [ANN]: 'Ann' });
  run(board, { type: 'setMemberName', pubkey: ANN, name: '  ' });
  expect(memberNames(board)).toEqual({});
  const id = run(board, { type: 'addLabel', name: 'Hot', color: 'red' });
  run(board, { type: 'updateLabel', id, name: ' Warm ', color: 'blue' });
  run(board, { type: 'archiveLabel', id });
  expect(listLabels(board)).toEqual([{ id, name: 'Warm', color: 'blue', archived: true }]);
});

test('a card with labels that are named on the way', () => {
  const board = createSeededBoard();
  const hot = run(board, { type: 'addLabel', name: 'Hot', color: 'red' });
  const input = { status: 'todo', title: 'Tea', labels: [hot] };
  const id = run(board, { type: 'quickCreateRecord', input, newLabels: ['HOT', 'Green', 'green'] });
  const labels = new Map(listLabels(board).map((label) => [label.name, label]));
  expect(Array.from(labels.keys()).sort()).toEqual(['Green', 'Hot']);
  expect(labels.get('Green')?.color).toBe('amber');
  expect(getRecord(board, id)?.labels).toEqual([hot, labels.get('Green')?.id]);
  expect(board.edits).toHaveLength(3);
});

describe('columns', () => {
  test('take their cards along, but the last one stays', () => {
    const board = createSeededBoard();
    addCard(board, 'tea');
    addCard(board, 'milk', 'done');
    run(board, { type: 'archiveColumnWithCards', id: 'todo' });
    expect(getRecord(board, 'tea')?.archived).toBe(true);
    expect(() => run(board, { type: 'archiveColumnWithCards', id: 'done' })).toThrow('last column');

    run(board, { type: 'restoreRecord', id: 'tea' });
    expect(cardsIn(board, 'done')).toBe('milk tea');
    run(board, { type: 'archiveColumn', id: 'done' });
    expect(getRecord(board, 'milk')?.archived).toBe(false);
    expect(() => run(board, { type: 'restoreRecord', id: 'milk' })).toThrow('no live column');
  });

  test('move', () => {
    const board = createSeededBoard();
    run(board, { type: 'addColumn', name: 'Later', options: { id: 'later', before: 'todo', after: 'done' } });
    run(board, { type: 'reorderColumn', id: 'todo', before: 'done', after: null });
    expect(listColumns(board).map(({ id }) => id)).toEqual(['later', 'done', 'todo']);
    expect(getColumn(board, 'done')).toMatchObject({ name: 'Done', isDone: true });
  });
});

test('within one edit, each step sees the one before', () => {
  const board = createSeededBoard();
  board.doc.transact(() => {
    addCard(board, 'tea');
    run(board, { type: 'moveRecord', id: 'tea', toColumn: 'done', before: null, after: null });
    addCard(board, 'milk', 'done');
    expect(getRecord(board, 'milk')?.order).toBe('55');
  });
  expect(cardsIn(board, 'done')).toBe('tea milk');
  expect(board.edits).toHaveLength(2);
});

test('between two that came at the same time there is room', () => {
  const boards = createDevices(2, 3);
  const [ann, ben] = boards as [TestBoard, TestBoard];
  for (const id of ['a', 'x']) addCard(ann, id);
  for (const id of ['b', 'y']) addCard(ben, id);
  exchange(boards);
  expect(cardsIn(ann, 'todo')).toBe('a b x y');
  run(ann, { type: 'moveRecord', id: 'y', toColumn: 'todo', before: 'a', after: 'b' });
  expect(cardsIn(ann, 'todo')).toBe('a y b x');
  exchange(boards);
  expect(cardsIn(ben, 'todo')).toBe('a y b x');
  run(ann, { type: 'undo' });
  expect(cardsIn(ann, 'todo')).toBe('a b x y');
});

describe('undo', () => {
  test('takes back the last change, and does it again', () => {
    const board = createSeededBoard();
    addCard(board, 'tea');
    const there = getRecord(board, 'tea');
    board.clock.now = 2000;
    run(board, { type: 'moveRecord', id: 'tea', toColumn: 'done', before: null, after: null });
    const moved = getRecord(board, 'tea');
    addActivity(board, 'tea', ANN, 'moved it');
    for (let again = 0; again < 2; again++) {
      run(board, { type: 'undo' });
      expect(getRecord(board, 'tea')).toMatchObject({ ...there, activity: [{ text: 'moved it' }] });
      run(board, { type: 'redo' });
      expect(getRecord(board, 'tea')).toMatchObject({ ...moved, activity: [{ text: 'moved it' }] });
    }
  });

  test('takes back what was made, and makes it anew', () => {
    const board = createSeededBoard();
    addCard(board, 'tea');
    const made = getRecord(board, 'tea');
    run(board, { type: 'undo' });
    expect(getRecord(board, 'tea')).toBeNull();
    run(board, { type: 'redo' });
    expect(getRecord(board, 'tea')).toEqual(made);
  });

  test('ends with what is removed', () => {
    const board = createSeededBoard();
    addCard(board, 'tea');
    run(board, { type: 'deleteRecord', id: 'tea' });
    const edits = board.edits.length;
    run(board, { type: 'undo' });
    expect(getRecord(board, 'tea')).toBeNull();
    expect(board.edits).toHaveLength(edits);
  });
});

describe('the history of a card', () => {
  test('keeps what two people did to a new card at the same time', () => {
    const boards = createDevices(2, 3);
    const [ann, ben] = boards as [TestBoard, TestBoard];
    addCard(ann, 'tea');
    exchange(boards);
    addActivity(ann, 'tea', ANN, 'one');
    addActivity(ben, 'tea', ANN, 'two');
    exchange(boards);
    for (const board of boards) {
      expect(new Set(getRecord(board, 'tea')?.activity.map(({ text }) => text))).toEqual(new Set(['one', 'two']));
    }
  });

  test('has the newest 200 lines', () => {
    const board = createSeededBoard();
    addCard(board, 'tea');
    for (let line = 1; line <= 201; line++) addActivity(board, 'tea', ANN, `line ${line}`, line);
    const activity = getRecord(board, 'tea')?.activity ?? [];
    expect([activity.length, activity[0]?.text, activity.at(-1)?.text]).toEqual([200, 'line 2', 'line 201']);
    const card = board.records.get('tea') as Y.Map<Y.Map<unknown>>;
    expect(Array.from(card.get('activity')?.values() ?? []).filter((entry) => entry === false)).toHaveLength(1);
  });

  test.each([
    ['ann', '', 1],
    [ANN, 'x'.repeat(2001), 1],
    [ANN, '', 8.64e15 + 1],
  ])('takes no other lines', (author, text, time) => {
    const board = createSeededBoard();
    addCard(board, 'tea');
    expect(() => addActivity(board, 'tea', author, text, time)).toThrow('Invalid card activity');
  });
});

test('a file that was taken off does not come back', () => {
  const board = createSeededBoard();
  addCard(board, 'tea');
  const servers = ['https://files.example/'];
  const hash = 'b'.repeat(64);
  const file = { id: 'f', hash, key: hash, name: 'a.png', type: '', size: 1, encryptedSize: 2, servers, addedAt: 5 };
  expect(() => addAttachment(board, 'tea', { ...file, size: 0 })).toThrow('Invalid attachment reference');
  addAttachment(board, 'tea', Object.assign({ secret: 1 }, file));
  expect(getRecord(board, 'tea')).toMatchObject({ attachments: [file], updatedAt: 5 });
  expect(board.records.toJSON().tea.attachments.f).toEqual(file);
  run(board, { type: 'removeAttachment', recordId: 'tea', id: 'f' });
  expect(attachmentState(board, 'tea', 'f')).toBe('removed');
  expect(() => addAttachment(board, 'tea', file)).toThrow('Attachment id already exists or was removed');
});

test('half an emoji never enters the board', () => {
  const boards = createDevices(2, 3);
  const [ann, ben] = boards as [TestBoard, TestBoard];
  const half = '😀'.slice(0, 1);
  run(ann, { type: 'createRecord', input: { id: 'tea', status: 'todo', title: half, assignees: [half] } });
  run(ann, { type: 'updateRecordFields', id: 'tea', patch: { description: half } });
  addActivity(ann, 'tea', ANN, half);
  exchange(boards);
  expect(ben.records.toJSON()).toEqual(ann.records.toJSON());
  expect(JSON.stringify(ann.records.toJSON()).isWellFormed()).toBe(true);
  expect(getRecord(ann, 'tea')?.description).toBe('\ufffd');
});

test('a card that another program wrote otherwise is shown, and can be changed', () => {
  const board = createSeededBoard();
  const odd = { title: 5, status: 'todo', order: 'x', paper: 'red', checklist: 'none', dueDate: 3, comments: { a: 1 } };
  board.records.set('odd', new Y.Map(Object.entries(odd)));
  board.records.set('empty', new Y.Map([['status', 'todo']]));
  board.records.set('none', 'text');
  const empty = { title: '', description: '', order: '', paper: null, checklist: [], comments: [], activity: [] };
  expect(createBoardReader()(board).records).toMatchObject([empty, empty]);

  addCard(board, 'tea');
  run(board, { type: 'moveRecord', id: 'tea', toColumn: 'todo', before: 'empty', after: 'odd' });
  expect(cardsIn(board, 'todo')).toBe('empty tea odd');
  run(board, { type: 'checklistAdd', recordId: 'odd', text: 'Boil', ...NOWHERE });
  run(board, { type: 'addAssignee', id: 'odd', pubkey: ANN });
  addActivity(board, 'odd', ANN, 'assigned');
  expect(getRecord(board, 'odd')).toMatchObject({ checklist: [{ text: 'Boil' }], assignees: [ANN], activity: [{}] });
});

test('cards that a change has not touched stay the same objects, also in another copy of the board', () => {
  const boards = createDevices(2, 3);
  const [ann, ben] = boards as [TestBoard, TestBoard];
  for (const id of ['tea', 'milk', 'cake']) addCard(ann, id);
  exchange(boards);
  const read = createBoardReader();
  const first = read(ann).records;
  run(ben, { type: 'checklistAdd', recordId: 'milk', text: 'Boil' });
  run(ben, { type: 'deleteRecord', id: 'cake' });
  const second = read(ben).records;
  expect(second.map(({ id, checklist }) => [id, checklist.length])).toEqual([
    ['tea', 0],
    ['milk', 1],
  ]);
  expect(second[0]).toBe(first[0]);
  expect(contentKey(ann)).not.toBe(contentKey(ben));
  exchange(boards);
  expect(contentKey(ann)).toBe(contentKey(ben));
  const third = read(ann).records;
  expect(third).toHaveLength(2);
  for (const [index, card] of third.entries()) expect(card).toBe(second[index]);
});
