import { expect, test } from 'vitest';
import { type ChatMessage, messageKey, refOf } from '../../../../lib/chat/message.ts';
import type { DeliveryMark, DeliveryMarks } from './delivery-marks.ts';
import { ANN, MAX, said } from './log-fixture.ts';
import { type LogLinesNeeds, logLines } from './log-lines.ts';
import { messageRows } from './log-model.ts';

const at = (day: number, hour: number, minute = 0) => new Date(2026, 2, day, hour, minute).getTime() / 1000;
const nowMs = at(10, 18) * 1000;

/** Each line in a word: a message by its text, with "^" under the name above it, and "." when it says its time. */
function linesOf(messages: readonly ChatMessage[], more: Partial<LogLinesNeeds> = {}): readonly string[] {
  const rows = messageRows(messages, { participant: MAX, people: [], label: (_, name = '') => name, nowMs });
  const needs = { rows, notes: [], delivery: new Map(), before: undefined, unread: null, nowMs, ...more };
  return logLines(needs).map((line) => {
    if (line.is === 'day') return line.text;
    if (line.is !== 'message') return line.is;
    return `${line.group.continues ? '^' : ''}${line.row.text}${line.group.hasMeta ? '.' : ''}`;
  });
}

const keysOf = (messages: readonly ChatMessage[]) => messages.map((message) => messageKey(refOf(message)));

test('a group has one name and one time, and ends with its day, a note and where the new messages begin', () => {
  const messages = [
    said(ANN, 'late', at(9, 23, 59)),
    said(ANN, 'one', at(10, 0, 1)),
    said(ANN, 'two', at(10, 0, 2)),
    said(ANN, 'three', at(10, 0, 3)),
    said(MAX, 'four', at(10, 0, 4)),
  ];
  expect(linesOf(messages)).toEqual(['Yesterday', 'late.', 'Today', 'one', '^two', '^three.', 'four.']);
  const [, , two, three] = keysOf(messages);
  expect(linesOf(messages, { unread: two ?? '', before: at(9, 8) })).toEqual([
    'late.',
    'Today',
    'one.',
    'unread',
    'two',
    '^three.',
    'four.',
  ]);
  const notes = [{ id: 0, at: at(10, 0, 2), text: 'Ben came in.' }];
  expect(linesOf(messages, { unread: three ?? '', notes })).toEqual([
    'Yesterday',
    'late.',
    'Today',
    'one.',
    'note',
    'two.',
    'unread',
    'three.',
    'four.',
  ]);
});

test('a day without messages begins with its first note, and an empty conversation has no days', () => {
  const notes = [{ id: 0, at: at(10, 9), text: 'Ben came in.' }];
  expect(linesOf([said(ANN, 'late', at(9, 23))], { notes })).toEqual(['Yesterday', 'late.', 'Today', 'note']);
  expect(linesOf([], { notes })).toEqual(['note']);
});

test('what was corrected or has come less far than the next message keeps its own time', () => {
  const messages = ['lost', 'lost as well', 'sent', 'sent as well', 'corrected', 'last'].map((text, minute) =>
    said(MAX, text, at(10, 9) + minute),
  );
  const mark = (state: DeliveryMark['state']): DeliveryMark => ({ state, audience: null, line: null, time: null });
  const states = ['not-kept', 'not-kept', 'sent', 'sent', 'sent', 'sent'] as const;
  const keys = keysOf(messages);
  const delivery: DeliveryMarks = new Map(states.map((state, index) => [keys[index] ?? '', mark(state)]));
  const correction = said(MAX, 'Corrected', at(10, 10), { replaces: messages[4]?.id ?? '' });
  expect(linesOf([...messages, correction], { delivery })).toEqual([
    'Today',
    'lost.',
    '^lost as well.',
    '^sent',
    '^sent as well',
    '^Corrected.',
    '^last.',
  ]);
});
