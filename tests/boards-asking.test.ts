import { afterAll, expect, onTestFinished, test } from 'vitest';
import { atBoards } from '../testing/boards-frame.ts';
import { startFiles } from '../testing/files.ts';
import { keepProfiles } from '../testing/kept-profiles.ts';

/** Whoever keeps a board lets people in one by one. */

const [ANN, CLARA] = ['11', '33'].map((digits) => digits.repeat(32)) as [string, string];

const files = await startFiles();
afterAll(() => files.close());
const profiles = await keepProfiles({ files: files.url });

async function openBoards(name: string, key: string) {
  const person = await profiles.start(name);
  onTestFinished(() => person.close());
  await person.signsIn(key);
  await person.clicks('Boards');
  return atBoards(person);
}

test('somebody asks, is declined, asks again and is let in', async () => {
  const [ann, clara] = await Promise.all([openBoards('ann', ANN), openBoards('clara', CLARA)]);
  await ann.adds('Name of the new board', 'Summer party');
  await ann.sees('To do');
  await ann.adds('Add a card to To do', 'Tea');
  const before = await ann.link();
  await ann.clicks('People');
  await ann.sees('Let people in myself');
  await ann.evaluate(`document.getElementById('board-approve').click()`);
  await ann.clicks('Change the link');
  await ann.sees('Whoever has the link can ask to join.');
  await ann.clicks('Close');
  const link = await ann.link();
  expect(link).not.toBe(before);

  await clara.adds('Link to a board', link);
  await clara.sees('Asked on');
  await ann.clicks('Show who asks');
  await ann.clicks('Decline');
  await clara.clicks('Ask again');
  await ann.clicks('Let in');
  await clara.sees('Let in on');
});
