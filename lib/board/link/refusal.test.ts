import { expect, test } from 'vitest';
import { JoinRefusal, joinFailureText, joinRefusalText } from './refusal.ts';

test.each<[Parameters<typeof joinRefusalText>[0], string, string]>([
  ['full', ' ', 'This board is full (32 people). Ask whoever looks after it to make room.'],
  ['retired', 'tea', 'This invite link no longer works. Ask whoever looks after tea for a new one.'],
  ['closed', 'tea', 'Tea has been closed, so nobody can join it.'],
])('%s: %j', (reason, name, text) => {
  expect(joinRefusalText(reason, name)).toBe(text);
});

test('a person without a connection reads that, and not that relays were silent', () => {
  const unreachable = new JoinRefusal('unreachable');
  const say = (failure: unknown, isOnline: boolean) => joinFailureText(failure, { name: '', isOnline });
  expect(say(unreachable, true)).toContain('The relays in this link didn’t answer.');
  expect(say(unreachable, false)).toContain('You’re offline.');
  expect(say(new Error('This is no link to a board.'), true)).toBe('This is no link to a board.');
});
