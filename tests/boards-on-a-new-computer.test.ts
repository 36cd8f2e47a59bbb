import { expect, test } from 'vitest';
import { startBoards } from '../testing/boards.ts';

/** Somebody signs in where they have never been, and has nothing there but their signer. */

const { openBoards } = await startBoards();

test('boards are found on a new computer, made and joined ones alike, and kept from there', async () => {
  const [ann, ben] = await Promise.all([openBoards('ann'), openBoards('ben')]);
  await ann.adds('Name of the new board', 'Summer party');
  await ann.sees('To do');
  await ann.adds('Add a card to To do', 'Tea');
  const link = await ann.link();
  await ben.adds('Link to a board', link);
  await ben.sees('Summer party');
  await expect.poll(ben.cards).toContain('Tea');
  await ben.adds('Add a card to To do', 'Lanterns');
  await expect.poll(ann.cards).toContain('Lanterns');
  await Promise.all([ann.close(), ben.close()]);

  const annAnew = await openBoards('ann', 'ann-anew');
  await annAnew.clicks('Find your boards');
  await annAnew.clicks('Summer party');
  await annAnew.clicks('Keep it here, too');
  await expect.poll(annAnew.cards).toEqual(expect.arrayContaining(['Tea', 'Lanterns']));

  const benAnew = await openBoards('ben', 'ben-anew');
  await benAnew.clicks('Find your boards');
  await benAnew.clicks('Summer party');
  await benAnew.adds('Add a card to To do', 'Cake');
  await expect.poll(annAnew.cards).toContain('Cake');

  await annAnew.clicks('People');
  await annAnew.clicks('Replace link');
  await annAnew.sees('The old link stops working.');
  await annAnew.clicks('Replace link');
  await annAnew.clicks('Close');
  await expect.poll(annAnew.link).not.toBe(link);
  await annAnew.adds('Add a card to To do', 'Music');
  await expect.poll(benAnew.cards).toContain('Music');
});
