import { expect, test } from 'vitest';
import { page } from 'vitest/browser';
import { createSharedBoard } from '../boards/shared-board-fixture.ts';
import { createTestNetwork, startTestBoards } from '../page/app-fixture.ts';

const field = page.getByRole('textbox', { name: 'Your name on this board' });

/** A person on a shared board where they have no name. */
async function createNameless(name: string) {
  const { boardId, close } = await createSharedBoard(name);
  await close();
  return () => startTestBoards(name, { ownName: () => 'Ada' }, createTestNetwork(), `#/b/${boardId}`);
}

test('a person takes the name that they have in chats, or another one', async () => {
  const open = await createNameless('singer without a name');
  const { inside } = await open();
  await expect.element(field).toHaveValue('Ada');
  await field.fill('Ada L.');
  await page.getByRole('button', { name: 'Use this name' }).click();
  await expect.element(field).not.toBeInTheDocument();
  await inside.getByRole('button', { name: 'People' }).click();
  await expect.element(page.getByRole('button', { name: 'Your name on this board' })).toHaveTextContent('Ada L.');
});

test('a person who wants no name on a board is not asked again', async () => {
  const open = await createNameless('singer who stays unnamed');
  const { root, signOut } = await open();
  await page.getByRole('button', { name: 'Not now' }).click();
  await expect.element(field).not.toBeInTheDocument();
  await signOut();
  root.remove();

  const { inside } = await open();
  // the part that would offer the field is there
  await expect.element(inside.getByRole('button', { name: 'People' })).toBeVisible();
  await inside.getByRole('button', { name: 'People' }).click();
  // and not on a button that removes a person
  await expect.element(page.getByRole('heading', { name: 'People' })).toHaveFocus();
  expect(field.query()).toBeNull();
});
