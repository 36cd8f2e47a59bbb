import { expect, inject, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { expectWarning } from '../../../testing/expect-warning.ts';
import { startTestBoards } from '../page/app-fixture.ts';

const button = (name: string) => page.getByRole('button', { name, exact: true });

test('a person whose board has a relay for small messages reads that, and shares it over another relay', async () => {
  expectWarning('boards: one could not be shared');
  const { fetch } = window;
  vi.spyOn(window, 'fetch').mockImplementation(async (...request) =>
    String(request[0]) === 'https://relay.example/'
      ? Response.json({ limitation: { max_message_length: 1_000 } })
      : fetch(...request),
  );
  await startTestBoards('small relay');
  await page.getByRole('link', { name: 'Create board' }).click();
  await page.getByLabelText('Board name').fill('Tea');
  await userEvent.keyboard('{Enter}');
  await button('Invite people').click();
  await page.getByLabelText('Add a file server').fill(inject('files'));
  await button('Add file server').click();
  await expect.element(page.getByText('This relay only takes small messages')).toBeVisible();

  await button('Change relay').click();
  await page.getByLabelText('Add a relay').fill('relay.example');
  await button('Add relay').click();
  await expect.element(page.getByText('That isn’t a relay address.')).toBeVisible();
  await page.getByLabelText('Add a relay').fill('wss://large.example');
  const dialog = document.querySelector('#board-share') as Element;
  const said: (string | null)[] = [];
  new MutationObserver(() => said.push(dialog.textContent)).observe(dialog, { characterData: true, subtree: true });
  await button('Add relay').click();
  await expect.element(button('Copy link')).toBeVisible();
  expect(said.join()).toContain('Sending the board to relays.');
});
