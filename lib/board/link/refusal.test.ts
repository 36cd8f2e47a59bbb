import { expect, test } from 'vitest';
import { RelaySizeAdmissionError } from './admission.ts';
import { JoinProblem, JoinRefusal, joinFailureText, joinRefusalText } from './refusal.ts';

test.each<[Parameters<typeof joinRefusalText>[0], string, string]>([
  ['full', ' ', 'This board is full (32 people). Ask whoever looks after it to make room.'],
  ['retired', 'tea', 'This invite link no longer works. Ask whoever looks after tea for a new one.'],
  ['closed', 'tea', 'Tea has been closed, so nobody can join it.'],
])('%s: %j', (reason, name, text) => {
  expect(joinRefusalText(reason, name)).toBe(text);
});

test.each<[string, unknown, isOnline: boolean]>([
  ['The relays in this link didn’t answer.', new JoinRefusal('unreachable'), true],
  ['You’re offline.', new JoinRefusal('unreachable'), false],
  ['Tea has been closed', new JoinRefusal('closed'), false],
  ['This is no link to a board.', new JoinProblem('This is no link to a board.'), true],
  ['This relay only takes small messages', new RelaySizeAdmissionError(['wss://a.example/']), true],
  ['Couldn’t join. Try again', new Error('Join installation evidence changed'), true],
  ['Couldn’t join. Try again', undefined, true],
  ['You’re offline.', new TypeError('Failed to fetch'), false],
])('the person reads "%s" when joining fails', (text, failure, isOnline) => {
  expect(joinFailureText(failure, { name: 'tea', isOnline })).toContain(text);
});
