import { expect, test } from 'vitest';
import { personInMemory } from '../records/records-fixture.ts';
import {
  boardContextKey,
  boardContextLabel,
  listBoardContexts,
  readBoardContext,
  saveBoardContext,
} from './board-contexts.ts';

const [ann, ben] = ['a'.repeat(64), 'b'.repeat(64)];
const scopes = { project: { id: 'p', name: 'House' }, room: { id: 'r', name: 'Kitchen' } };

test("lists one account's boards by name, and leaves out what cannot be read", () => {
  const store = personInMemory([
    [boardContextKey(ann, '4'), ''],
    [boardContextKey(ann, '5'), JSON.stringify({ boardId: '5', boardName: 'Tea', room: { id: 'r' } })],
    [boardContextKey(ann, '6'), JSON.stringify({ boardId: '7', boardName: 'Tea' })],
  ]);
  for (const [boardId, boardName] of [
    ['2', 'tea'],
    ['1', 'tea'],
    ['3', 'Élan'],
  ] as const)
    saveBoardContext(store, ann, { boardId, boardName });
  saveBoardContext(store, ben, { boardId: '8', boardName: 'other' });
  expect(listBoardContexts(store, ann).map(({ boardId }) => boardId)).toEqual(['3', '1', '2']);
  expect(listBoardContexts(store, '')).toEqual([]);
  expect([readBoardContext(store, ann, '5'), readBoardContext(store, ann, '6')]).toEqual([null, null]);
});

test('what is kept is where the board belongs, with names that fit a line', () => {
  const store = personInMemory();
  const open = { boardId: '1', boardName: '\u0007', cardId: 'c', ...scopes };
  saveBoardContext(store, ann, open);
  expect(readBoardContext(store, ann, '1')).toEqual({ boardId: '1', boardName: 'Untitled board', ...scopes });
  const faulty = { ...open, room: { id: '', name: 'Kitchen' } };
  expect(() => saveBoardContext(store, ann, faulty)).toThrow('Invalid board context');
});

test('the label names what there is', () => {
  const board = { boardId: '1', boardName: 'Tea' };
  expect(boardContextLabel(board)).toBe('Quendle · Tea');
  expect(boardContextLabel({ ...board, ...scopes })).toBe('Quendle · House · Kitchen · Tea');
});
