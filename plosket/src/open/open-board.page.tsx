import { expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { runBoardCommand } from '../../../lib/board/document/run-command.ts';
import { loadLocalIdentity } from '../../../lib/board/keys/local-identity.ts';
import { openWriter } from '../../../lib/board/session/board-session.ts';
import { openPlosketDatabase } from '../../../lib/board/store/open-database.ts';
import { systemClock } from '../../../lib/flow/clock.ts';
import { createFakeClock } from '../../../testing/fake-clock.ts';
import { PATIENCE_MS } from '../../../testing/patience.ts';
import { keepFirstLook } from '../boards/kept-look.ts';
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

/** Fills a board with so many cards, and has its first look kept. */
async function fillBoard(boardId: string, cards: number): Promise<void> {
  const database = await openPlosketDatabase();
  const { pubkey: device } = await loadLocalIdentity(database, 'device');
  const session = await openWriter({ boardId, device, database, clock: systemClock, locks: navigator.locks });
  const status = session.snapshot().columns.find(({ name }) => name === 'Doing')?.id ?? '';
  await session.commit((board) => {
    board.doc.transact(() => {
      for (let count = 0; count < cards; count++) {
        runBoardCommand(board, { type: 'createRecord', input: { status, title: `Card ${count}` } });
      }
    });
    return undefined;
  });
  const clock = createFakeClock();
  keepFirstLook(session, clock);
  await clock.pass(60_000);
  const isKept = () => database.read(['device'], ({ device: rows }) => rows.get(`ui:first-look:${boardId}`));
  await vi.waitUntil(isKept, { timeout: PATIENCE_MS });
  await session.close();
  await database.close();
}

test('a large board shows its cards before it has been read, and opens the one that was pressed', async () => {
  const before = await startTestBoards('large board');
  await before.inside.getByRole('link', { name: 'Create board' }).click();
  await before.inside.getByLabelText('Board name').fill('Depot');
  await userEvent.keyboard('{Enter}');
  await expect.poll(() => columnsIn(before.root)).toContainEqual(expect.stringContaining('Doing'));
  const address = window.location.hash;
  await before.signOut();
  await fillBoard(decodeURIComponent(address.slice('#/b/'.length)), 400);

  const { locks } = navigator;
  const request = locks.request.bind(locks) as (...all: unknown[]) => Promise<unknown>;
  let read = () => {};
  const mayRead = new Promise<void>((resolve) => {
    read = resolve;
  });
  vi.spyOn(locks, 'request').mockImplementation(((...all: unknown[]) => mayRead.then(() => request(...all))) as never);
  const { inside, root } = await startTestBoards('large board', {}, undefined, address);
  const cards = [...root.querySelectorAll<HTMLElement>('.card-item > a')];
  cards.find(({ textContent }) => textContent === 'Card 7')?.click();
  expect(window.location.hash).toBe(address);
  read();
  await expect.element(inside.getByRole('heading', { name: 'Card 7' })).toBeVisible();
  await expect.poll(() => root.querySelectorAll('.column .card-item').length).toBeGreaterThan(400);
});

test('a board that a full disk keeps from opening says so, and opens once there is space', async () => {
  const before = await startTestBoards('full disk');
  await before.inside.getByRole('link', { name: 'Create board' }).click();
  await before.inside.getByLabelText('Board name').fill('Depot');
  await userEvent.keyboard('{Enter}');
  await expect.poll(() => columnsIn(before.root)).toContainEqual(expect.stringContaining('Doing'));
  const address = window.location.hash;
  await before.signOut();

  const request = navigator.locks.request.bind(navigator.locks) as (name: string, ...more: unknown[]) => unknown;
  const full = vi.spyOn(navigator.locks, 'request').mockImplementation((async (name: string, ...more: unknown[]) => {
    if (name.startsWith('plosket-board-')) throw new DOMException('Full', 'QuotaExceededError');
    return request(name, ...more);
  }) as never);
  const { inside, root } = await startTestBoards('full disk', {}, undefined, address);
  await expect.element(inside.getByText('This device has no space left')).toBeVisible();
  full.mockRestore();
  await expect.poll(() => columnsIn(root)).toContainEqual(expect.stringContaining('Doing'));
});
