import { expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { createTestNetwork, startTestBoards } from '../page/app-fixture.ts';
import { createSharedBoard } from './shared-board-fixture.ts';

test('each start goes on with what the keeper has decided, whatever is on screen, and asks before the window closes', async () => {
  const { change, close } = await createSharedBoard('keeper of a choir');
  const network = vi.fn(createTestNetwork());
  const isServed = () => network.mock.calls.some(([, board]) => board !== undefined);
  const idle = await startTestBoards('keeper of a choir', {}, network, '#/new');
  // long enough for a board that would be opened
  await new Promise((resolve) => setTimeout(resolve, 500));
  expect(isServed()).toBe(false);
  expect(idle.holds.holds().keeperChange).toBe(false);
  await idle.signOut();

  await change(async (rows) => {
    const counters = await rows.get('counters');
    const hold = { epoch: 1, intentId: null, change: { kind: 'replace-link' } };
    if (counters) await rows.put('counters', { ...counters, keeperRekeyHold: hold });
  });
  const started = await startTestBoards('keeper of a choir', {}, network, '#/new');
  await expect.poll(isServed).toBe(true);
  await expect.poll(() => started.holds.holds().keeperChange).toBe(true);
  await close();
});

test('the keeper reads that a board stays open which they wanted to close, and may still close it', async () => {
  const { boardId, change, close } = await createSharedBoard('keeper of an open choir');
  await change((rows) => rows.device.put({ id: `keeper:close:${boardId}`, calledOff: true }));
  const { inside } = await startTestBoards('keeper of an open choir', {}, createTestNetwork(), `#/b/${boardId}`);
  const notice = inside.getByText('Choir wasn’t closed');
  await expect.element(notice).toBeVisible();
  await inside.getByRole('button', { name: 'Close board…' }).click();
  await page.getByRole('button', { name: 'Keep board open' }).click();
  await inside.getByRole('button', { name: 'Keep it open' }).click();
  await expect.element(notice).not.toBeInTheDocument();
  await close();
});

test('links to boards open although a board has ended', async () => {
  const { boardId, change, close } = await createSharedBoard('member of a former choir');
  await change(async (rows) => {
    const board = await rows.get('boards');
    const [rekeyId, at] = ['ab'.repeat(32), 1_767_225_600];
    const ended = {
      kind: 'closed',
      epoch: 1,
      rekeyId,
      rekeyCreatedAt: at,
      at,
      unsentChanges: 0,
      acknowledged: true,
    } as const;
    if (!board) return;
    const { stash: _stash, ...rest } = board;
    await rows.put('boards', { ...rest, ended });
  });
  const { holds, inside } = await startTestBoards(
    'member of a former choir',
    {},
    createTestNetwork(),
    `#/b/${boardId}`,
  );
  await expect.element(inside.getByText('This board has closed.')).toBeVisible();
  await holds.settled();
  await close();
});
