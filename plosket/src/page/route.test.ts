import { expect, test, vi } from 'vitest';
import { captureInviteFragment, parseBoardRoute } from './route.ts';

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

test('a link to a board stands in the address no longer than it takes to read it', () => {
  const open = (hash: string) => {
    const replaceState = vi.fn();
    const location = { origin: 'https://boards.example', pathname: '/j/plosket/', search: '?from=mail', hash };
    const link = captureInviteFragment({ location, history: { replaceState } } as unknown as Window);
    return { link, address: replaceState.mock.lastCall?.[2] };
  };
  for (const fragment of [`#${'a'.repeat(40)}`, '#cut-short']) {
    const link = `https://boards.example/j/plosket/${fragment}`;
    expect(open(fragment)).toEqual({ link, address: '/j/plosket/?from=mail#/join' });
  }
  for (const other of ['', '#/', '#/b/abc', '#app']) expect(open(other)).toEqual({ link: null });
});
