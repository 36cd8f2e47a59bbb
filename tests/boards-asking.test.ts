import { expect, test } from 'vitest';
import { startBoards } from '../testing/boards.ts';

/** Whoever keeps a board lets people in one by one. */

const { openBoards } = await startBoards();

test('somebody asks, is declined, asks again and is let in', async () => {
  const [ann, clara] = await Promise.all([openBoards('ann'), openBoards('clara')]);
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
