/*
 * Makes a board by working the page as a person would, then signs out and rewrites the stored rows
 * so that they read as shared and fully sent. The caller gets the board's id, a way to change its
 * rows further, and the close of the database that was opened here.
 */
import { expect } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { openPlosketDatabase } from '../../../lib/board/store/open-database.ts';
import type { BoardRows } from '../../../lib/board/store/rows.ts';
import { STORE_NAMES } from '../../../lib/board/store/schema.ts';
import { startTestBoards } from '../page/app-fixture.ts';

/** A board that its keeper has shared, with nothing left to send, as it lies on the disk while the program is closed. */
export async function createSharedBoard(person: string) {
  const made = await startTestBoards(person);
  await page.getByRole('link', { name: /^Create (a )?board$/ }).click();
  await page.getByLabelText('Board name').fill('Choir');
  await userEvent.keyboard('{Enter}');
  await expect.element(page.getByRole('heading', { level: 1 })).toHaveTextContent('Choir');
  // Splitting "#/b/x1" at "#/b/" gives an empty first part and then "x1", so the id is the second.
  const [, boardId = ''] = window.location.hash.split('#/b/');
  await made.signOut();
  made.root.remove();

  const database = await openPlosketDatabase();
  const change = (step: (rows: BoardRows) => Promise<void>) =>
    database.write(STORE_NAMES, (all) => step(all.ofBoard(boardId)));
  // The emptied outbox and the new board row go through one change, on the rows of this board
  // alone.
  await change(async (rows) => {
    const board = await rows.get('boards');
    if (!board?.stash) throw new Error('There is no board');
    for (const { id } of await rows.outbox.all()) await rows.outbox.delete(id);
    const stash = { ...board.stash, phase: 'written' } as const;
    await rows.put('boards', { ...board, localOnly: false, creationPhase: 'ready', stash });
  });
  return { boardId, change, close: database.close };
}
