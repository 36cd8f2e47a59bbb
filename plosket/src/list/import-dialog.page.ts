/*
 * Drives the import sheet in a browser with three files in turn through one file field: JSON that
 * holds no board, a Trello export, and an export in the app's own format. Each upload replaces the
 * result of the one before, so the steps depend on their order. The accessibility check runs while
 * the last preview is open, because the import closes the sheet.
 */
import 'axe-core';
import { expect, test } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { cardWith, exportWith } from '../../../lib/board/portable/portable-fixture.ts';
import { startTestBoards } from '../page/app-fixture.ts';

/** The package has no other way out. */
const { axe } = window as unknown as { readonly axe: typeof import('axe-core') };

const fileOf = (content: unknown) => new File([JSON.stringify(content)], 'board.json');

test('a person chooses a file, reads what is in it, and says who they are on its cards', async () => {
  const { root } = await startTestBoards('importing');
  await page.getByRole('button', { name: 'Import a board' }).click();
  const field = page.getByLabelText('A board that was exported');
  const button = page.getByRole('button', { name: 'Import', exact: true });

  // This parses as JSON but has no board in it, so reading fails and the button has nothing to
  // import.
  await userEvent.upload(field, fileOf({ tea: true }));
  await expect.element(page.getByRole('alert')).toHaveTextContent('There is no board in this file.');
  await expect.element(button).toBeDisabled();

  const lists = [{ id: 'l1', name: 'To do', pos: 1 }];
  await userEvent.upload(field, fileOf({ id: 'b1', name: 'From Trello', lists, cards: [] }));
  await expect.element(page.getByRole('heading', { name: 'From Trello' })).toBeVisible();
  await expect.element(page.getByText('No Trello member is invited')).toBeVisible();

  const source = exportWith({ cards: [cardWith({ title: 'Tea', assignees: ['somebody'] })] });
  await userEvent.upload(field, fileOf(source));
  await page.getByLabelText('somebody').click();
  const { violations } = await axe.run('#board-import');
  // Each violation becomes its rule and the markup at fault, so a failing run names the element.
  expect(violations.flatMap(({ id, nodes }) => nodes.map(({ html }) => `${id}: ${html}`))).toEqual([]);
  await button.click();
  await expect.poll(() => root.querySelector('.card-title')?.textContent).toBe('Tea');
  // The sheet closes before the page goes to the new board, so no waiting is needed once the card
  // is there.
  expect(document.querySelector('dialog')).toBeNull();
});
