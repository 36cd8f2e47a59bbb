import { expect, test } from 'vitest';
import { personInMemory } from '../records/records-fixture.ts';
import { boardContextKey, boardContextTitle, listBoardContexts, type ReadBoardContext } from './board-contexts.ts';

const [ann, ben] = ['a'.repeat(64), 'b'.repeat(64)];

test("lists one account's boards by name, and leaves out what cannot be read", () => {
  const store = personInMemory([
    [boardContextKey(ann, '2'), 'tea'],
    [boardContextKey(ann, '1'), 'tea'],
    [boardContextKey(ann, '3'), 'Élan'],
    [boardContextKey(ann, '4'), ''],
    [boardContextKey(ben, '5'), 'other'],
  ]);
  const read: ReadBoardContext = (from, account, boardId) => {
    const boardName = from.get(boardContextKey(account, boardId));
    return boardName ? { boardId, boardName } : null;
  };
  expect(listBoardContexts(store, ann, read).map(({ boardId }) => boardId)).toEqual(['3', '1', '2']);
  expect(listBoardContexts(store, '', read)).toEqual([]);
});

test('the title names what there is', () => {
  const board = { boardId: '1', boardName: 'Tea' };
  expect(boardContextTitle(board)).toBe('Quendle · Tea');
  const scopes = { project: { id: 'p', name: 'House' }, room: { id: 'r', name: 'Kitchen' } };
  expect(boardContextTitle({ ...board, ...scopes })).toBe('Quendle · House · Kitchen · Tea');
});
