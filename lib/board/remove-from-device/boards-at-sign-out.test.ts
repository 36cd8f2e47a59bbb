import { expect, onTestFinished, test, vi } from 'vitest';
import { createFakeClock } from '../../../testing/fake-clock.ts';
import { openPlosketDatabase } from '../store/open-database.ts';
import { createBoardsAtSignOut } from './boards-at-sign-out.ts';

test('a person whose files cannot be removed yet keeps their boards, and can remove all of it later', async () => {
  const person = 'a'.repeat(64);
  const database = await openPlosketDatabase();
  await database.write(['boards'], (all) =>
    all.ofBoard('one').put('boards', {
      boardId: 'one',
      created: 1,
      localOnly: true,
      creationPhase: 'stash-pending',
      creator: person,
      device: 'd'.repeat(64),
    }),
  );
  await database.close();
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  const { open } = indexedDB;
  let isSlow = true;
  const opening = vi.spyOn(indexedDB, 'open').mockImplementation((name, version) => {
    if (isSlow && name === 'quendle-spare-v1') vi.advanceTimersByTime(5000);
    return open.call(indexedDB, name, version);
  });
  onTestFinished(() => {
    vi.useRealTimers();
    opening.mockRestore();
  });
  const boards = createBoardsAtSignOut(createFakeClock());
  await expect(boards.remove(person)).rejects.toThrow('Try again');
  expect(await boards.question(person)).not.toBeNull();
  isSlow = false;
  await boards.remove(person);
  expect(await boards.question(person)).toBeNull();
});
