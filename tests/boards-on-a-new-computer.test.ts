import { afterAll, expect, onTestFinished, test } from 'vitest';
import { atBoards } from '../testing/boards-frame.ts';
import { startFiles } from '../testing/files.ts';
import { keepProfiles } from '../testing/kept-profiles.ts';

/** Somebody signs in where they have never been, and has nothing there but their signer. */

const [ANN, BEN] = ['11', '22'].map((digits) => digits.repeat(32)) as [string, string];

const files = await startFiles();
afterAll(() => files.close());
const profiles = await keepProfiles({ files: files.url });

async function openBoards(name: string, key: string) {
  const person = await profiles.start(name);
  onTestFinished(() => person.close());
  await person.signsIn(key);
  await person.clicks('Boards');
  return { ...atBoards(person), close: person.close };
}

test('boards are found on a new computer, made and joined ones alike, and kept from there', async () => {
  const [ann, ben] = await Promise.all([openBoards('ann', ANN), openBoards('ben', BEN)]);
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

  const annAnew = await openBoards('ann-anew', ANN);
  await annAnew.clicks('Find your boards');
  await annAnew.clicks('Summer party');
  await annAnew.clicks('Keep it here, too');
  await expect.poll(annAnew.cards).toEqual(expect.arrayContaining(['Tea', 'Lanterns']));

  const benAnew = await openBoards('ben-anew', BEN);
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
