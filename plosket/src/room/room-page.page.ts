import { expect, test, vi } from 'vitest';
import type { RoomBoardFiles, UploadedFile } from '../../../lib/board/room-frame.ts';
import { ANN, BEN, createRoom, openRoomPage } from './room-fixture.ts';

type RoomPage = Awaited<ReturnType<typeof openRoomPage>>;

/** Writes a card by keyboard, in a frame that does not have the focus. */
function writes({ find }: RoomPage, title: string): void {
  const field = find<HTMLInputElement>('.quick-add-form input');
  if (!field) throw new Error('There is no line for a new card');
  field.value = title;
  field.dispatchEvent(new InputEvent('input', { bubbles: true }));
}

test('two people in a room write on its board', async () => {
  const [ann, ben] = await Promise.all([openRoomPage(), openRoomPage()]);
  const join = createRoom(20);
  ann.board.start(join(ANN));
  ben.board.start(join(BEN, { status: () => 'Two people are here' }));
  expect(ben.root.textContent).toContain('Two people are here');
  expect(ben.board.hasPendingEdits).toBe(false);
  writes(ben, 'Half a ti');
  writes(ann, 'Tea');
  ann.find<HTMLFormElement>('.quick-add-form')?.requestSubmit();
  await expect.poll(ben.cards).toEqual(['Tea']);
  expect(ann.board.search()).toBe(true);
  await expect.poll(() => ann.window.document.querySelector('dialog[open]')).not.toBeNull();
  expect(ben.find<HTMLInputElement>('.quick-add-form input')?.value).toBe('Half a ti');
  expect([ann.board.hasPendingEdits, ben.board.hasPendingEdits]).toEqual([false, true]);
});

test('what a person was writing on a room’s board waits with the room', async () => {
  let kept = '';
  let isFull = false;
  const drafts = {
    read: () => kept,
    keep(text: string) {
      if (!isFull) kept = text;
      return !isFull;
    },
  };
  const [before, after] = await Promise.all([openRoomPage(), openRoomPage()]);
  before.board.start(createRoom()(ANN, { drafts }));
  writes(before, 'Half a ti');
  expect(before.board.hasPendingEdits).toBe(false);
  after.board.start(createRoom()(ANN, { drafts }));
  expect(after.find<HTMLInputElement>('.quick-add-form input')?.value).toBe('Half a ti');
  isFull = true;
  writes(after, 'Half a title');
  expect(after.board.hasPendingEdits).toBe(true);
  isFull = false;
  after.find<HTMLFormElement>('.quick-add-form')?.requestSubmit();
  await expect.poll(() => kept).toBe('');
});

test('a room’s board starts once, for a known person, and opens only cards', async () => {
  const { board, window, root } = await openRoomPage();
  const join = createRoom();
  board.show('tea');
  expect(window.location.hash).toBe('');
  expect(() => board.start(join('Ann'))).toThrow('The room did not say who is editing');
  const ended = new AbortController();
  board.start(join(ANN, { signal: ended.signal }));
  expect(() => board.start(join(ANN))).toThrow('This board window is already connected');
  board.show('tea');
  expect(window.location.hash).toBe('#/b/room/c/tea');
  board.show('../tea');
  expect(window.location.hash).toBe('#/b/room');

  const broken = await openRoomPage();
  const state = () => {
    throw new Error('The room is gone');
  };
  expect(() => broken.board.start(join(ANN, { state }))).toThrow('The room is gone');
  expect(broken.root.textContent).toBe('The room is gone');
  expect(root.querySelector('[role="alert"]:not([hidden])')).toBeNull();
});

test('a member exports a room’s board as a file, which the room keeps where it can', async () => {
  const page = await openRoomPage();
  const save = vi.fn(async (_file: Blob, _name: string): Promise<void> => {});
  page.board.start(createRoom()(ANN, { save }));
  writes(page, 'Tea');
  page.find<HTMLFormElement>('.quick-add-form')?.requestSubmit();
  await expect.poll(page.cards).toEqual(['Tea']);
  const { document } = page.window;
  const buttons = () => [...document.querySelectorAll<HTMLElement>('button, [role="menuitem"]')];
  const presses = async (name: string) => {
    await expect.poll(() => buttons().map(({ textContent }) => textContent)).toContain(name);
    buttons()
      .find(({ textContent }) => textContent === name)
      ?.click();
  };
  page.find('.board-more')?.click();
  await presses('Export board');
  save.mockRejectedValueOnce(new Error('The disk is full.'));
  await presses('Save readable JSON');
  const status = () => document.querySelector('#board-export [role="status"]')?.textContent;
  await expect.poll(status).toBe('The disk is full.');
  await presses('Save readable JSON');
  expect(document.querySelector('#board-export')?.textContent).not.toContain('bundle');
  await expect.poll(status).toBe('Export prepared: 1 cards. File contents are not included.');
  const [file, name] = save.mock.lastCall ?? [];
  expect(name).toBe('plosket-board.json');
  expect(JSON.parse((await file?.text()) ?? '')).toMatchObject({ cards: [{ title: 'Tea' }] });
});

test('a file is uploaded by the room, or by another server when the person presses its name', async () => {
  const page = await openRoomPage();
  const uploaded: UploadedFile = {
    hash: 'a'.repeat(64),
    key: 'b'.repeat(64),
    name: 'plan.txt',
    type: 'text/plain',
    size: 4,
    encryptedSize: 100,
    servers: ['https://files.example/'],
  };
  const refusal = Object.assign(new Error('first.example won’t store plan.txt.'), {
    nextServer: 'https://files.example',
  });
  const add = vi.fn<RoomBoardFiles['add']>().mockRejectedValueOnce(refusal).mockResolvedValue(uploaded);
  const open = vi.fn();
  page.board.start(createRoom()(ANN, { files: { add, open } }));
  writes(page, 'Tea');
  page.find<HTMLFormElement>('.quick-add-form')?.requestSubmit();
  await expect.poll(page.cards).toEqual(['Tea']);
  page.find('.card-button')?.click();
  await expect.poll(() => page.find('.card-detail input[type="file"]')).not.toBeNull();

  const chosen = new DataTransfer();
  chosen.items.add(new File(['plan'], 'plan.txt', { type: 'text/plain' }));
  const chooser = page.find<HTMLInputElement>('.card-detail input[type="file"]') as HTMLInputElement;
  chooser.files = chosen.files;
  chooser.dispatchEvent(new Event('change', { bubbles: true }));
  const row = () => page.find('.card-detail .file');
  await expect.poll(() => row()?.textContent).toContain('first.example won’t store plan.txt.');
  expect(row()?.querySelector('button')?.textContent).toBe('Send it to files.example');
  row()?.querySelector('button')?.click();
  expect(add.mock.calls.map(([, , , server]) => server)).toEqual([undefined, 'https://files.example']);
  await expect.poll(() => row()?.querySelector('button')?.textContent).toBe('Download');
  row()?.querySelector('button')?.click();
  expect(open).toHaveBeenCalledWith(uploaded, 'download');
});
