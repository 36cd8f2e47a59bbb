import { expect, onTestFinished, test } from 'vitest';
import { startBoards } from '../testing/boards.ts';

/** People write on boards together. */

const { profiles, openBoards } = await startBoards();

test('two members write on one board, and an edit that had no time to go out is sent at the next start', async () => {
  let [ann, ben] = await Promise.all([openBoards('ann'), openBoards('ben')]);
  await ann.makes('Summer party');
  await ann.sees('To do');
  // what a new board begins with
  const first = await ann.cards();
  await ann.adds('Add a card to To do', 'Tea');
  await ben.joinsBoard(await ann.shares());
  await ben.sees('Summer party');
  await expect.poll(ben.cards).toEqual([...first, 'Tea']);
  await ben.adds('Add a card to To do', 'Cake');
  await expect.poll(ann.cards).toEqual([...first, 'Tea', 'Cake']);

  // the edit has no time to go out
  await ben.adds('Add a card to To do', 'Lanterns');
  await expect.poll(ben.cards).toHaveLength(first.length + 3);
  await Promise.all([ann.close(), ben.close()]);
  ann = await openBoards('ann');
  await ann.clicks('Summer party');
  const started = await profiles.start('ben');
  onTestFinished(() => started.close());
  await expect.poll(ann.cards).toEqual([...first, 'Tea', 'Cake', 'Lanterns']);
});
