import { expect, onTestFinished, test, vi } from 'vitest';
import { removeSignedOutBoards } from '../../../lib/board/remove-from-device/remove-person.ts';
import { openPlosketDatabase } from '../../../lib/board/store/open-database.ts';
import { createLife } from '../../../lib/flow/life.ts';
import { createFakeClock } from '../../../testing/fake-clock.ts';
import { createDrafts } from '../board/drafts.ts';
import { keepDrafts } from './kept-drafts.ts';

const [ANN, DEVICE] = ['a', 'd'].map((digit) => digit.repeat(64)) as [string, string];

/** A device with a board of Ann's. Each test has its own board, and all share the disk. */
async function createDevice(boardId: string) {
  const clock = createFakeClock();
  const database = await openPlosketDatabase();
  const board = { boardId, created: 1, localOnly: true, creationPhase: 'stash-pending', creator: ANN, device: DEVICE };
  await database.write(['boards'], (all) => all.ofBoard(boardId).put('boards', board as never));

  /** A window of the program that writes on the board. */
  async function openWindow() {
    const life = createLife();
    const drafts = createDrafts();
    const kept = keepDrafts({ drafts, database, person: ANN, clock, life });
    const session = createLife();
    await kept.restore({ boardId, onClose: session.onClose });
    return {
      drafts,
      kept,
      close: life.close,
      losesBoard: session.close,
      words: () => drafts.all().map(({ typed }) => typed),
    };
  }
  return { clock, database, openWindow, comment: { boardId, cardId: 'tea', field: 'New comment' } };
}

test('what a person was typing is there after the program was killed, sealed, until it is on the board', async () => {
  const { clock, openWindow, comment } = await createDevice('killed');
  const put = vi.spyOn(IDBObjectStore.prototype, 'put');
  onTestFinished(() => put.mockRestore());
  const first = await openWindow();
  first.drafts.type(comment, 'H', '');
  first.drafts.type(comment, 'Half a comment', '');
  first.drafts.type({ ...comment, field: 'Description' }, 'Green', 'Black');
  expect(first.kept.unkept()).toHaveLength(2);
  await clock.pass(250);
  await expect.poll(first.kept.unkept).toEqual([]);
  const stored = JSON.stringify(put.mock.calls.map(([row]) => ({ ...row, box: String.fromCharCode(...row.box) })));
  for (const secret of ['Half', 'Green', ANN]) expect(stored).not.toContain(secret);

  const second = await openWindow();
  expect(second.drafts.at(comment)).toMatchObject({ base: '', typed: 'Half a comment' });
  expect(second.drafts.at({ ...comment, field: 'Description' })).toMatchObject({ base: 'Black', typed: 'Green' });
  // the comment is posted, and the program killed right after
  second.drafts.forget(comment);
  await expect.poll(async () => (await openWindow()).words()).toEqual(['Green']);
});

test('what is being typed goes with the board to another window, and is in one of them alone', async () => {
  const { openWindow, comment } = await createDevice('windows');
  const one = await openWindow();
  one.drafts.type(comment, 'Half a comment', '');
  await one.losesBoard();
  expect(one.words()).toEqual([]);
  const other = await openWindow();
  expect(other.words()).toEqual(['Half a comment']);
  // it is posted there, and the board comes back
  other.drafts.forget(comment);
  await other.losesBoard();
  await one.kept.restore({ boardId: comment.boardId, onClose() {} });
  expect(one.words()).toEqual([]);
});

test('on a full disk the page says what would be lost, and keeps it once there is room', async () => {
  const { database, openWindow, comment } = await createDevice('full');
  const { drafts, kept } = await openWindow();
  const warned = vi.spyOn(console, 'warn').mockReturnValueOnce();
  const full = vi.spyOn(database, 'write').mockRejectedValueOnce(new DOMException('Full', 'QuotaExceededError'));
  drafts.type(comment, 'Half a comment', '');
  await kept.settled();
  expect(kept.unkept()).toMatchObject([{ typed: 'Half a comment' }]);
  expect(warned).toHaveBeenCalledOnce();
  await kept.settled();
  expect(kept.unkept()).toEqual([]);
  expect(full).toHaveBeenCalledTimes(2);
});

test('nothing stays of a board that has left the device, also of what a window was still typing there', async () => {
  const { clock, database, openWindow, comment } = await createDevice('gone');
  const { drafts, kept, close } = await openWindow();
  drafts.type(comment, 'Half a comment', '');
  await kept.settled();
  await removeSignedOutBoards({ database, clock, person: ANN });
  drafts.type(comment, 'Half a comment, and more', '');
  await close();
  const rows = await database.read(['device'], ({ device }) => device.startingWith('ui:draft:'));
  expect(rows).toEqual([]);
});
