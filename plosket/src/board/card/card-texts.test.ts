/*
 * Checks the lines that a card's history gets and the words for the times of its entries. The
 * history tests share one hosted board on a fake clock, and read a fresh snapshot whenever they
 * ask for a line. The table of commands only asks for words and dispatches nothing, so its rows
 * can't affect each other; the last test does change the board.
 */
import { describe, expect, test } from 'vitest';
import type { BoardCommand } from '../../../../lib/board/commands.ts';
import { openHostedBoard } from '../../../../lib/board/hosted/hosted-board.ts';
import { createFakeClock } from '../../../../testing/fake-clock.ts';
import { cardActivityLine } from './activity-line.ts';
import { entryTimeWords } from './entry-time.ts';

const [ANN, BEN] = ['a'.repeat(64), 'b'.repeat(64)] as const;

// The board is filled here and not in a `beforeAll`, because the rows of `test.each` need the ids
// while the tests are being collected.
describe('what the history of a card says of a change', async () => {
  const clock = createFakeClock();
  const board = openHostedBoard({ self: ANN, clock, state: () => new Uint8Array(), push() {} });
  const { id = '' } = await board.dispatch({ type: 'createRecord', input: { status: 'todo', title: 'Tea' } });
  const { id: cup = '' } = await board.dispatch({ type: 'checklistAdd', recordId: id, text: 'Cups' });
  const { id: pot = '' } = await board.dispatch({ type: 'checklistAdd', recordId: id, text: 'Pot' });
  // Leaves Pot done and Cups not, so that the table can toggle one item each way.
  await board.dispatch({ type: 'checklistToggle', recordId: id, itemId: pot });
  const nowhere = { before: null, after: null };

  test.each<[string | undefined, BoardCommand]>([
    ['added this card to Doing', { type: 'createRecord', input: { status: 'doing', title: 'Cake' } }],
    ['renamed this from Tea', { type: 'updateRecordFields', id, patch: { title: 'Milk', description: '' } }],
    ['changed the description', { type: 'updateRecordFields', id, patch: { description: '', dueDate: null } }],
    ['removed the due date', { type: 'updateRecordFields', id, patch: { dueDate: null } }],
    ['changed the note colour', { type: 'updateRecordFields', id, patch: { paper: null } }],
    ['moved this from To do to Done', { type: 'moveRecord', id, toColumn: 'done', ...nowhere }],
    ['moved this from To do to another column', { type: 'moveRecord', id, toColumn: 'gone', ...nowhere }],
    ['assigned themselves', { type: 'addAssignee', id, pubkey: ANN }],
    ['unassigned npub1hwamh…04hu', { type: 'removeAssignee', id, pubkey: BEN }],
    ['ticked Cups', { type: 'checklistToggle', recordId: id, itemId: cup }],
    ['unticked Pot', { type: 'checklistToggle', recordId: id, itemId: pot }],
    ['removed a file', { type: 'removeAttachment', recordId: id, id: 'gone' }],
    [undefined, { type: 'archiveRecord', id: 'gone' }],
    [undefined, { type: 'addComment', recordId: id, authorPubkey: ANN, text: 'Hi' }],
    [undefined, { type: 'renameColumn', id: 'todo', name: 'Soon' }],
  ])('%s', (text, command) => {
    // The author is ANN in each row, which is why assigning ANN reads "themselves" and unassigning
    // BEN gives a shortened key.
    expect(cardActivityLine(board.snapshot(), command, ANN, 0)?.text).toBe(text);
  });

  test('is never longer than a line may be, and ends with a whole character', () => {
    // The emoji takes two UTF-16 units, so the text has 1 + 2 × 1500 = 3001 of them, well over the
    // limit even before the opening words are added.
    const command = { type: 'checklistAdd', recordId: id, text: `a${'🍵'.repeat(1500)}` } as const;
    const { text = '' } = cardActivityLine(board.snapshot(), command, ANN, 0) ?? {};
    expect(text.length).toBeLessThanOrEqual(2000);
    // Would be false if the cut had left half of a surrogate pair at the end.
    expect(text.isWellFormed()).toBe(true);
  });

  test('leaves out what the same person did last, until something else happens or the day is over', async () => {
    const command = { type: 'updateRecordFields', id, patch: { description: 'Green' } } as const;
    // Takes its snapshot and default time anew at each call, so the same call can give another
    // answer after a dispatch.
    const lineOf = (author = ANN, nowMs = clock.nowMs()) => cardActivityLine(board.snapshot(), command, author, nowMs);
    // The note is worked out before the dispatch begins, as an argument, and is stored along with
    // the change. It then is the newest entry, which the next call finds repeated.
    await board.dispatch(command, lineOf());
    expect(lineOf()).toBeUndefined();
    const tomorrow = clock.nowMs() + 24 * 60 * 60 * 1000;
    for (const news of [lineOf(BEN), lineOf(ANN, tomorrow)]) expect(news?.text).toBe('changed the description');
    // No note goes with the comment, so the newest entry stays the same and it is the comment
    // alone that makes the line news again.
    await board.dispatch({ type: 'addComment', recordId: id, authorPubkey: ANN, text: 'Better?' });
    expect(lineOf()?.text).toBe('changed the description');
  });
});

test.each([
  ['09:05', new Date(2027, 0, 2, 9, 5)],
  ['Yesterday 23:59', new Date(2027, 0, 1, 23, 59)],
  ['31 Dec 2026', new Date(2026, 11, 31)],
  ['3 Sep 2026', new Date(2026, 8, 3)],
  ['Unknown time', new Date(Number.NaN)],
])('a time reads %s', (words, time) => {
  // Each time is seen from noon on 2 January 2027. Both are built from local parts, so the time
  // zone of the machine doesn't matter. 23:59 on the day before is only about twelve hours back,
  // yet reads "Yesterday": the calendar day counts.
  expect(entryTimeWords(time.getTime(), new Date(2027, 0, 2, 12).getTime())).toBe(words);
});
