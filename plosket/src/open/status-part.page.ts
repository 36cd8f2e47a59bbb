import { expect, inject, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { openPlosketDatabase } from '../../../lib/board/store/open-database.ts';
import { expectWarning } from '../../../testing/expect-warning.ts';
import type { OpenBoardRelays } from '../boards/network.ts';
import { createTestNetwork, startTestBoards } from '../page/app-fixture.ts';

const button = (name: string) => page.getByRole('button', { name, exact: true });

/** A relay that refuses changes or falls silent when the test says so. */
function createFickleNetwork() {
  const network = createTestNetwork();
  const lines = new Set<() => void>();
  let refuses = false;
  const openRelays: OpenBoardRelays = (addresses, board) => {
    const relays = network(addresses, board);
    return {
      ...relays,
      live(filters, hear) {
        lines.add(() => addresses.forEach((relay) => void hear.line(relay, false)));
        return relays.live(filters, hear);
      },
      publish: async (...sent) =>
        refuses ? { status: 'refused', retryable: false, reason: 'blocked: pay first' } : relays.publish(...sent),
    };
  };
  return {
    openRelays,
    refuse() {
      refuses = true;
    },
    fallSilent() {
      for (const end of lines) end();
    },
  };
}

async function shareBoard(): Promise<void> {
  await page.getByRole('link', { name: 'Create board' }).click();
  await page.getByLabelText('Board name').fill('Tea');
  await userEvent.keyboard('{Enter}');
  await button('Invite people').click();
  await page.getByLabelText('Add a file server').fill(inject('files'));
  await button('Add file server').click();
  await expect.element(button('Copy link')).toBeVisible();
  await page.getByRole('dialog').getByRole('button', { name: 'Close', exact: true }).click();
}

const line = () => document.querySelector('.board-status [role="status"]')?.textContent;

test('the line below a board’s name changes as soon as its relay refuses changes or falls silent', async () => {
  expectWarning('boards: edits wait');
  const { openRelays, refuse, fallSilent } = createFickleNetwork();
  await startTestBoards('status line', {}, openRelays);
  await shareBoard();
  await expect.poll(line).toContain('Up to date');

  refuse();
  await button('Tea').click();
  await userEvent.keyboard('Coffee{Enter}');
  await expect.poll(line).toContain('Syncing…');
  await expect.poll(line).toContain('“blocked: pay first”. 1 change waits on this device');
  fallSilent();
  await expect.poll(line).toContain('Connecting…');
});

test('a person whose signer was away has it asked anew beside the sentence that says so', async () => {
  expectWarning('boards: this device is not approved anew');
  expectWarning('Device credential is absent');
  const network = createTestNetwork();
  const first = await startTestBoards('signer away', {}, network);
  await shareBoard();
  await expect.poll(line).toContain('Up to date');
  await first.signOut();
  first.root.remove();
  // five weeks later, the signer's word for this device has run out
  const database = await openPlosketDatabase();
  await database.write(['device'], async ({ device }) => {
    for (const { id } of await device.startingWith(`identity:credential:${first.person.pubkey}:`))
      await device.delete(id);
  });
  await database.close();

  const openAccount = vi.fn();
  const { person } = await startTestBoards('signer away', { openAccount }, network);
  const { signEvent } = person.signer;
  const away = async () => Promise.reject(new Error('Your signer is away.'));
  Object.assign(person.signer, { signEvent: away });
  await page.getByRole('link', { name: 'Tea' }).click();
  await expect.poll(line).toContain('Your signer is away');
  await button('Sign in again').click();
  expect(openAccount).toHaveBeenCalledOnce();
  Object.assign(person.signer, { signEvent });
  await button('Try now').click();
  await expect.poll(line).toContain('Up to date');
  await expect.element(button('Try now')).not.toBeInTheDocument();
});
