import { expect, test } from 'vitest';
import { ANN, createSeededBoard, type TestBoard } from '../document/board-fixture.ts';
import { addActivity, addAttachment, addComment, checklistAdd } from '../document/card-details.ts';
import { createRecord, getRecord, setRecordLabel, updateRecordFields } from '../document/cards.ts';
import { addColumn, archiveColumn } from '../document/columns.ts';
import { addLabel, archiveLabel } from '../document/labels.ts';
import { setMemberName } from '../document/meta.ts';
import { createBoardReader } from '../document/read-board.ts';
import { write } from '../document/shared-map.ts';
import type { BoardView } from '../view.ts';
import { writePortableBoardExport } from './write.ts';

const viewOf = (board: TestBoard, status: BoardView['status'] = 'saved'): BoardView => ({
  ...createBoardReader()(board),
  boardId: 'room',
  activityKey: '',
  status,
  localOnly: false,
  hasUndo: false,
  hasRedo: false,
  replaced: [],
});

test('an export holds all that can be read on a board, and nothing that opens its files', () => {
  const board = createSeededBoard();
  setMemberName(board, ANN, 'Ann');
  const label = addLabel(board, 'Shopping', 'red');
  const id = createRecord(board, { status: 'todo', title: 'Buy tea', labels: [label], assignees: [ANN] });
  checklistAdd(board, id, 'Milk', {});
  addActivity(board, id, ANN, 'moved it', 900);
  addComment(board, id, ANN, 'Soon');
  const file = { id: crypto.randomUUID(), name: 'tea.png', type: 'image/png', size: 12, addedAt: 2000 };
  const sealed = { hash: 'a'.repeat(64), key: 'b'.repeat(64), encryptedSize: 99, servers: ['https://files.example/'] };
  addAttachment(board, id, { ...file, ...sealed });

  const written = writePortableBoardExport(viewOf(board), 5000);
  expect(written).toMatchObject({
    exportedAt: 5000,
    board: { id: 'room', name: 'Tea' },
    columns: [{ id: 'todo' }, { id: 'done', isDone: true }],
    labels: [{ id: label, name: 'Shopping' }],
    members: [{ id: ANN, name: 'Ann' }],
  });
  expect(written.cards).toMatchObject([
    {
      id,
      labels: [label],
      assignees: [ANN],
      checklist: [{ text: 'Milk' }],
      history: [
        { author: ANN, text: 'Soon', at: 1000, kind: 'comment' },
        { text: 'moved it', at: 900, kind: 'activity' },
      ],
      files: [file],
    },
  ]);
  expect(JSON.stringify(written)).not.toContain(sealed.key);
  expect(() => writePortableBoardExport(viewOf(board, 'saving'), 5000)).toThrow('Wait for the current change to save');
});

test('what people deleted, and dates that are none, keep no board from being exported', () => {
  const board = createSeededBoard();
  const id = createRecord(board, { status: 'todo', title: 'Buy tea' });
  for (let count = 1; count <= 300; count++) {
    const label = addLabel(board, `Label ${count}`, 'red');
    archiveLabel(board, label);
    if (count === 300) setRecordLabel(board, id, label, true);
    if (count <= 64) archiveColumn(board, addColumn(board, `Column ${count}`));
  }
  updateRecordFields(board, id, { dueDate: '0027-03-01' });
  addComment(board, id, ANN, 'Soon', -5);
  const { columns, labels, cards } = writePortableBoardExport(viewOf(board), 5000);
  expect(columns.map(({ id }) => id)).toEqual(['todo', 'done']);
  expect(labels).toMatchObject([{ name: 'Label 300', archived: true }]);
  expect(cards).toMatchObject([{ dueDate: null, labels: [labels[0]?.id], history: [{ text: 'Soon', at: 0 }] }]);
});

test('what an export cannot hold is named', () => {
  const board = createSeededBoard();
  createRecord(board, { status: 'todo', title: 'Buy tea' });
  const id = createRecord(board, { status: 'todo', title: 'A novel' });
  updateRecordFields(board, id, { description: 'a'.repeat(100_001) });
  const write = () => writePortableBoardExport(viewOf(board), 5000);
  expect(write).toThrow('“A novel” can’t be exported: its description is too long.');
  updateRecordFields(board, id, { description: '' });
  for (let count = 1; count <= 64; count++) addColumn(board, `Column ${count}`);
  expect(write).toThrow('This board can’t be exported: it holds more than');
});

test('a list whose keys have grown too long is numbered anew', () => {
  const board = createSeededBoard();
  const ids = ['a', 'b', 'c'].map((title) => createRecord(board, { status: 'todo', title }));
  for (const [index, id] of ids.entries()) {
    write(board.records.get(id) as never, 'order', '5'.repeat(90 - index));
  }
  const { cards, columns } = writePortableBoardExport(viewOf(board), 5000);
  expect(cards.map(({ title, order }) => [title, order])).toEqual([
    ['a', '00000003'],
    ['b', '00000002'],
    ['c', '00000001'],
  ]);
  expect(columns[0]?.order).toBe('5');
});

test('a card whose column and label were undone is exported as archived', () => {
  const board = createSeededBoard();
  const label = addLabel(board, 'Shopping', 'red');
  const id = createRecord(board, { status: 'done', title: 'Buy tea' });
  setRecordLabel(board, id, label, true);
  write(board.labels, label, false);
  write(board.columns, 'done', false);
  expect(getRecord(board, id)).toMatchObject({ status: 'done', labels: [label], archived: false });
  const { cards } = writePortableBoardExport(viewOf(board), 5000);
  expect(cards).toMatchObject([{ id, status: 'todo', labels: [], archived: true }]);
});
