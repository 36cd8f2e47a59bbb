import { expect, inject, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import type { BoardsStart, RoomShare } from '../../../lib/board/frame.ts';
import { expectWarning } from '../../../testing/expect-warning.ts';
import { startTestBoards } from '../page/app-fixture.ts';

const button = (name: string) => page.getByRole('button', { name, exact: true });

test('a board that is made for a chat is shared with it once it opens, and again when the chat page asks', async () => {
  expectWarning('one could not be shared');
  const publish = vi.fn<RoomShare['publish']>(async () => {});
  publish.mockRejectedValueOnce(new Error('Open Tea and join the chat before sharing this board.'));
  const onRoomShareReady = vi.fn<NonNullable<BoardsStart['onRoomShareReady']>>();
  const roomShare = () => ({ name: 'Tea', publish });
  await startTestBoards('boards for a chat', { roomShare, onRoomShareReady });
  await page.getByRole('link', { name: 'Create board' }).click();
  await expect.element(page.getByText('This board will be shared with Tea.')).toBeVisible();
  await page.getByLabelText('Board name').fill('Biscuits');
  await userEvent.keyboard('{Enter}');

  await expect.element(page.getByRole('heading', { name: 'Share Biscuits with Tea' })).toBeVisible();
  await page.getByLabelText('Add a file server').fill(inject('files'));
  await button('Add file server').click();
  await button('Try again').click();
  await expect.element(page.getByText('Shared with Tea.')).toBeVisible();
  const [board, link] = publish.mock.lastCall ?? [];
  expect([board?.name, link]).toEqual([
    'Biscuits',
    expect.stringMatching(/^https:\/\/boards\.example\/.*#[\w-]{40,}$/),
  ]);

  await page.getByRole('dialog').getByRole('button', { name: 'Close', exact: true }).click();
  onRoomShareReady.mock.lastCall?.[0]?.();
  await expect.poll(() => publish.mock.calls.length).toBe(3);
  await page.getByRole('dialog').getByRole('button', { name: 'Close', exact: true }).click();
  await button('All boards').click();
  await expect.poll(() => onRoomShareReady.mock.lastCall).toEqual([null]);
});
