import { expect, test } from 'vitest';
import { openPlosketDatabase } from '../../../lib/board/store/open-database.ts';
import { openKeptView } from './kept-view.ts';
import { createViewChoice } from './view-choice.ts';

test('a person finds a board in the view that they used last, and other people do not', async () => {
  const database = await openPlosketDatabase();
  const open = async (person: string, boardId: string) =>
    createViewChoice(await openKeptView(database, { person, boardId }));
  const first = await open('ann', 'party');
  first.choose({ view: 'table' });
  first.choose({ sort: 'due' });
  await expect.poll(async () => (await open('ann', 'party')).now).toEqual({ view: 'table', sort: 'due' });
  for (const other of [await open('ben', 'party'), await open('ann', 'garden')]) {
    expect(other.now).toEqual({ view: 'board', sort: 'board' });
  }
  await database.close();
});

test('a choice that a newer program has written counts as none', () => {
  const kept = { last: { view: 'timeline', sort: 'title' }, keep() {} };
  expect(createViewChoice(kept).now).toEqual({ view: 'board', sort: 'title' });
});
