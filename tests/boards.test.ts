import { expect, onTestFinished, test } from 'vitest';
import { atBoards } from '../testing/boards-frame.ts';
import { keepProfiles } from '../testing/kept-profiles.ts';

/** People write on boards together. */

const [ANN, BEN] = ['11', '22'].map((digits) => digits.repeat(32)) as [string, string];

const profiles = await keepProfiles();

async function openBoards(name: string, key?: string) {
  const person = await profiles.start(name);
  onTestFinished(() => person.close());
  if (key) await person.signsIn(key);
  await person.clicks('Boards');
  return { ...atBoards(person), close: person.close };
}

test('two people write on one board, and what somebody wrote last goes out when they start the program again', async () => {
  let [ann, ben] = await Promise.all([openBoards('ann', ANN), openBoards('ben', BEN)]);
  await ann.adds('Name of the new board', 'Summer party');
  await ann.sees('To do');
  await ann.adds('Add a card', 'Tea');
  await ben.adds('Link to a board', await ann.link());
  await ben.sees('Summer party');
  await expect.poll(ben.cards).toEqual(['Tea']);
  await ben.adds('Add a card', 'Cake');
  await expect.poll(ann.cards).toEqual(['Tea', 'Cake']);

  // the edit has no time to go out
  await ben.adds('Add a card', 'Lanterns');
  await expect.poll(ben.cards).toHaveLength(3);
  await Promise.all([ann.close(), ben.close()]);
  ann = await openBoards('ann');
  await ann.clicks('Summer party');
  const started = await profiles.start('ben');
  onTestFinished(() => started.close());
  await expect.poll(ann.cards).toEqual(['Tea', 'Cake', 'Lanterns']);
});
