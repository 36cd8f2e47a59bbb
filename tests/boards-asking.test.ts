import { expect, test } from 'vitest';
import { startBoards } from '../testing/boards.ts';

/** The keeper of a board lets guests in one by one. */

const { openBoards } = await startBoards();

test('a guest asks to join a board, is declined, asks again and is let in', async () => {
  const [ann, clara] = await Promise.all([openBoards('ann'), openBoards('clara')]);
  await ann.makes('Summer party');
  await ann.sees('To do');
  await ann.adds('Add a card to To do', 'Tea');
  const before = await ann.shares();
  await ann.clicks('People');
  await ann.clicks('Invite link');
  await ann.clicks('Use join requests');
  await ann.clicks('Change joining');
  await ann.sees('You approve each request.');
  await ann.clicks('Close');
  const link = await ann.link();
  expect(link).not.toBe(before);

  await clara.joinsBoard(link);
  await clara.sees('Your request is waiting for approval.');
  await ann.clicks('Show who asks');
  await ann.clicks('Decline');
  await ann.sees('Their device is told');
  await ann.clicks('Decline');
  await clara.sees('Your request was declined. You can ask again.');
  await clara.clicks('Join board');
  await ann.clicks('Approve');
  await ann.sees('This person can read and edit the board');
  await ann.clicks('Approve');
  await expect.poll(clara.cards).toContain('Tea');
});
