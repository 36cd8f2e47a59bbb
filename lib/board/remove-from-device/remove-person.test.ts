import { expect, test } from 'vitest';
import { createFakeClock } from '../../../testing/fake-clock.ts';
import { FIRST_COUNTERS } from '../session/fence.ts';
import { listDeviceBoards } from '../store/boards-here.ts';
import { openPlosketDatabase } from '../store/open-database.ts';
import { boardRemovedKey } from './remove-board.ts';
import { countOwnBoards, removeSignedOutBoards } from './remove-person.ts';

const [ANN, BEN, DEVICE] = ['a', 'b', 'd'].map((digit) => digit.repeat(64)) as [string, string, string];

test('a person who signs out can remove their boards, and those of other people stay', async () => {
  const database = await openPlosketDatabase();
  const made = { localOnly: true, creationPhase: 'stash-pending', creator: ANN, device: DEVICE } as const;
  const joined = { localOnly: false, joinPhase: 'ready', joinedPerson: ANN, joinedDevice: DEVICE } as const;
  const kept = [`identity:approval:${BEN}:x`, `identity:credential:${ANN}`];
  const gone = [`identity:approval:${ANN}:x`, `portability:import:${ANN}:x`, `identity:stash-journal:${ANN}:boards`];
  await database.write(['boards', 'device'], async (all) => {
    await all.ofBoard('one').put('boards', { boardId: 'one', created: 2, ...made });
    await all.ofBoard('two').put('boards', { boardId: 'two', created: 1, ...joined });
    await all.ofBoard('other').put('boards', { boardId: 'other', created: 3, ...joined, joinedPerson: BEN });
    for (const id of [...kept, ...gone]) await all.device.put({ id });
  });
  expect(await countOwnBoards(database, ANN)).toEqual({ boards: 2, unsent: 0, isChanging: false });
  const closeRequested = { person: ANN, at: 1, discardUnsent: false };
  await database.write(['counters'], (all) =>
    all.ofBoard('one').put('counters', { ...FIRST_COUNTERS, boardId: 'one', writer: '', closeRequested }),
  );
  expect(await countOwnBoards(database, ANN)).toMatchObject({ isChanging: true });

  expect(await removeSignedOutBoards({ database, clock: createFakeClock(), person: ANN })).toBe(2);
  expect(await listDeviceBoards(database, { person: ANN, device: DEVICE })).toEqual([]);
  expect(await listDeviceBoards(database, { person: BEN, device: DEVICE })).toMatchObject([{ boardId: 'other' }]);
  await database.read(['device'], async ({ device }) => {
    for (const id of kept) expect(await device.get(id), id).toBeDefined();
    for (const id of gone) expect(await device.get(id), id).toBeUndefined();
    // without a kind, which only boards have that their person has left
    expect(await device.get(boardRemovedKey({ person: ANN, boardId: 'one' }))).not.toHaveProperty('kind');
  });
  await database.close();
});
