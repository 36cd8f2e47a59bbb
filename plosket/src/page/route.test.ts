import { expect, test } from 'vitest';
import { isInviteFragment, parseBoardRoute } from './route.ts';

test('the address names a board, a screen or, when it is none of them, the list', () => {
  const board = (boardId: string) => ({ is: 'board', boardId });
  for (const [fragment, route] of [
    ['#/b/abc', board('abc')],
    ['#/b/abc/c/x', board('abc')],
    ['#/b/a%20b', board('a b')],
    ['#/new', { is: 'new' }],
    ['#/join', { is: 'join' }],
    ...['', '#/', '#/new/', '#/b/', '#/b/abc/', '#/b/a/b', '#/b/%E0%A4%A', '#toString'].map(
      (each) => [each, { is: 'list' }] as const,
    ),
  ] as const) {
    expect(parseBoardRoute(fragment), fragment).toEqual(route);
  }
});

test('an invitation is told from addresses by its length and letters', () => {
  expect(isInviteFragment(`#${'a'.repeat(40)}`)).toBe(true);
  for (const other of [`#${'a'.repeat(39)}`, `#/${'a'.repeat(40)}`, `#${'a'.repeat(40)}?`]) {
    expect(isInviteFragment(other)).toBe(false);
  }
});
