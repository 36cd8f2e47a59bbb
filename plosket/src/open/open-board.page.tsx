import { expect, test } from 'vitest';
import { userEvent } from 'vitest/browser';
import { startTestBoards } from '../page/app-fixture.ts';

/** The columns with their cards. */
const columnsIn = (root: HTMLElement) =>
  [...root.querySelectorAll('.column')].map((column) =>
    [...column.querySelectorAll('h2, .card-title')].map(({ textContent }) => textContent).join(' '),
  );

test('a second window follows the first, and takes over when that one closes', async () => {
  const first = await startTestBoards('two windows');
  await first.inside.getByRole('link', { name: 'Create board' }).click();
  await first.inside.getByLabelText('Board name').fill('Summer party');
  await userEvent.keyboard('{Enter}');
  const field = (window: typeof first) => window.inside.getByLabelText('Add a card to To do');
  await field(first).fill('Tea');
  await userEvent.keyboard('{Enter}');
  await expect.poll(() => columnsIn(first.root)).toContainEqual(expect.stringContaining('Tea'));

  // its address is the same
  const second = await startTestBoards('two windows', {}, undefined, window.location.hash);
  await expect.poll(() => columnsIn(second.root)).toEqual(columnsIn(first.root));
  expect(field(second).query()).toBeNull();
  await field(first).fill('Cake');
  await userEvent.keyboard('{Enter}');
  await expect.poll(() => columnsIn(second.root)).toContainEqual(expect.stringContaining('Cake'));

  await first.signOut();
  await field(second).fill('Juice');
  await userEvent.keyboard('{Enter}');
  await expect.poll(() => columnsIn(second.root)).toContainEqual(expect.stringContaining('Juice'));
});
