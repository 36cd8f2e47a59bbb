import { expect, test } from 'vitest';
import { startBoards } from '../testing/boards.ts';

/** The person signs in on a computer that is new to them, and has nothing there but their signer. */

const { openBoards } = await startBoards();

test('on a new computer a person finds the boards that they have made or joined, and keeps them from there', async () => {
  const [ann, ben] = await Promise.all([openBoards('ann'), openBoards('ben')]);
  await ann.makes('Summer party');
  await ann.sees('To do');
  await ann.adds('Add a card to To do', 'Tea');
  const link = await ann.shares();
  await ben.joinsBoard(link);
  await ben.sees('Summer party');
  await expect.poll(ben.cards).toContain('Tea');
  await ben.adds('Add a card to To do', 'Lanterns');
  await expect.poll(ann.cards).toContain('Lanterns');
  await Promise.all([ann.close(), ben.close()]);

  const annAnew = await openBoards('ann', 'ann-anew');
  await annAnew.clicks('Find your boards');
  await annAnew.clicks('Recover keeper access');
  await annAnew.clicks('Recover on this device');
  await expect.poll(annAnew.cards).toEqual(expect.arrayContaining(['Tea', 'Lanterns']));

  const benAnew = await openBoards('ben', 'ben-anew');
  await benAnew.clicks('Find your boards');
  await benAnew.sees('Summer party');
  await benAnew.clicks('Open');
  await benAnew.adds('Add a card to To do', 'Cake');
  await expect.poll(annAnew.cards).toContain('Cake');

  await annAnew.clicks('People');
  await annAnew.clicks('Invite link');
  await annAnew.clicks('Replace link');
  await annAnew.sees('The current link is turned off');
  await annAnew.sees('People this computer hasn’t heard from');
  await annAnew.clicks('Replace link');
  await annAnew.clicks('Close');
  await expect.poll(annAnew.link).not.toBe(link);
  await annAnew.adds('Add a card to To do', 'Music');
  await expect.poll(benAnew.cards).toContain('Music');

  // the computer that she has no more
  await annAnew.clicks('All boards');
  await annAnew.clicks('Your devices');
  await annAnew.clicks('Revoke');
  await annAnew.clicks('Revoke device');
  await annAnew.sees('Device revoked. The change reached your boards.');
});

test('a person who has only opened their board on a laptop reads there how to invite people from it, too', async () => {
  const mia = await openBoards('mia');
  await mia.makes('Garden');
  await mia.sees('To do');
  await mia.shares();
  await mia.close();

  const laptop = await openBoards('mia', 'mia-laptop');
  await laptop.clicks('Find your boards');
  await laptop.sees('Garden');
  await laptop.clicks('Open');
  await laptop.clicks('People');
  await laptop.sees('then leave it on this device');
  await laptop.clicks('Close');
  await laptop.clicks('More board actions');
  await laptop.clicks('Leave board…');
  await laptop.clicks('Leave board');
  await laptop.clicks('Find your boards');
  await laptop.clicks('Recover keeper access');
  await laptop.clicks('Recover on this device');
  expect(await laptop.link()).toContain('join');
});
