import { expect, onTestFinished, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import '../../../testing/page-styles.ts';
import type { Attempt } from '../../../lib/flow/attempt.ts';
import { createLife } from '../../../lib/flow/life.ts';
import type { PersonBoards } from '../boards/person-boards.ts';
import { findSavedBoards } from './find-boards.tsx';

test('a person opens the board that they have found while a relay keeps their saved list waiting', async () => {
  const { current, signal, close } = createLife();
  onTestFinished(close);
  const saveDeviceLabel = vi.fn((_attempt: Attempt) => new Promise<never>(() => {}));
  const list = { boards: [{ boardId: 'choir', name: 'Choir', membership: {} }] };
  findSavedBoards({
    current,
    signal,
    document,
    person: { pubkey: 'a'.repeat(64) },
    database: { read: async () => true },
    saved: { read: async () => ({ boards: list, manifestId: 'newest' }), saveDeviceLabel },
    ways: { openFound: async () => 'choir' },
    hold: () => () => {},
  } as unknown as PersonBoards);
  await page.getByRole('button', { name: 'Open' }).click();
  const link = page.getByRole('link', { name: 'Open the restored board' });
  await expect.element(link).toHaveAttribute('href', '#/b/choir');
  await link.click();
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument();
  expect(saveDeviceLabel.mock.calls[0]?.[0].signal.aborted).toBe(false);
});
