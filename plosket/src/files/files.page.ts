import 'axe-core';
import { beforeEach, expect, inject, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { buildFileBundle, parseFileBundle } from '../../../lib/board/portable/bundle.ts';
import { exportWith } from '../../../lib/board/portable/portable-fixture.ts';
import { expectWarning } from '../../../testing/expect-warning.ts';
import { startTestBoards } from '../page/app-fixture.ts';

/** The package has no other way out. */
const { axe } = window as unknown as { readonly axe: typeof import('axe-core') };

async function problemsIn(selector: string): Promise<readonly string[]> {
  const problems: string[] = [];
  const { dataset, style } = document.documentElement;
  for (const theme of ['dark', 'light']) {
    [dataset.theme, style.colorScheme] = [theme, theme];
    // colours take a moment to change, and no time passes for a page that is not drawn
    for (const animation of document.getAnimations()) animation.finish();
    const { violations } = await axe.run(selector);
    problems.push(...violations.flatMap(({ id, nodes }) => nodes.map(({ html }) => `${theme}: ${id}: ${html}`)));
  }
  return problems;
}

const button = (name: string) => page.getByRole('button', { name, exact: true });

async function drawPicture(): Promise<File> {
  const canvas = new OffscreenCanvas(40, 30);
  canvas.getContext('2d')?.fillRect(0, 0, 40, 30);
  return new File([await canvas.convertToBlob()], 'tea.png', { type: 'image/png' });
}

function drop(...files: readonly File[]): void {
  const dataTransfer = new DataTransfer();
  for (const file of files) dataTransfer.items.add(file);
  const event = new DragEvent('drop', { dataTransfer, bubbles: true, cancelable: true });
  document.querySelector('.card-body')?.dispatchEvent(event);
}

async function makesCard(board: string, card: string): Promise<void> {
  await page.getByRole('link', { name: 'Create board' }).click();
  await page.getByLabelText('Board name').fill(board);
  await userEvent.keyboard('{Enter}');
  await page.getByLabelText('Add a card to To do').fill(card);
  await userEvent.keyboard('{Enter}');
  await page.getByRole('link', { name: card }).click();
}

const closesSheet = () => page.getByRole('dialog').getByRole('button', { name: 'Close', exact: true }).click();

async function addsServer(): Promise<void> {
  await page.getByLabelText('Add a file server').fill(inject('files'));
  await button('Add file server').click();
}

/** What the engine is asked to save. */
function watchSaving() {
  const saved: Blob[] = [];
  const create = URL.createObjectURL;
  vi.spyOn(URL, 'createObjectURL').mockImplementation((file) => {
    saved.push(file as Blob);
    return create(file);
  });
  vi.spyOn(HTMLAnchorElement.prototype, 'click').mockImplementation(() => {});
  return saved;
}

// the smallest window in which a card stands beside the board
beforeEach(() => page.viewport(900, 640));

test('a picture comes to a card once the board is shared, can be looked at, and is taken off', async () => {
  await startTestBoards('files on cards');
  await makesCard('Summer party', 'Borrow the lanterns');
  await button('Add file').click();
  await expect.element(page.getByText('Files can be attached once this board is shared.')).toBeVisible();
  await page.getByRole('alertdialog').getByRole('button', { name: 'Invite people' }).click();
  await addsServer();
  await expect.element(button('Copy link')).toBeVisible();
  await closesSheet();
  await button('Add file').click();
  await expect.element(page.getByText('This board has no file servers yet.')).toBeVisible();
  await button('Add a file server').click();
  await addsServer();
  await expect.element(page.getByRole('button', { name: /^Remove 127/ }).last()).toBeVisible();
  await closesSheet();

  drop(new File([], 'nothing.txt'), await drawPicture());
  await expect.element(page.getByText('nothing.txt is empty, so it wasn’t attached.')).toBeVisible();
  await expect.element(page.getByText('tea.png attached.')).toBeInTheDocument();
  await button('Open tea.png').click();
  const picture = page.getByRole('img', { name: 'tea.png' });
  await expect.poll(() => (picture.element() as HTMLImageElement).naturalWidth).toBe(40);
  expect(await problemsIn('#file-preview')).toEqual([]);
  await userEvent.keyboard('{Escape}');
  await expect.element(button('Open tea.png')).toHaveFocus();
  expect(await problemsIn('.card-detail')).toEqual([]);

  await button('More for tea.png').click();
  await page.getByRole('menuitem', { name: 'Remove' }).click();
  await button('Take it off').click();
  await expect.element(page.getByText('tea.png is off this card.')).toBeInTheDocument();
  await expect.element(button('Add file')).toHaveFocus();
});

test('what one server refuses goes to the next one when the person presses its name, a list of boards and a file', async () => {
  expectWarning('boards: one could not be shared');
  const { fetch } = window;
  vi.spyOn(window, 'fetch').mockImplementation((...request) => {
    const isRefused = String(request[0]).startsWith('https://first.example');
    return isRefused ? Promise.resolve(new Response(null, { status: 415 })) : fetch(...request);
  });
  await startTestBoards('files that are refused', { fileServers: ['https://first.example', inject('files')] });
  await makesCard('Summer party', 'Borrow the lanterns');
  await button('Invite people').click();
  await button('Add file server').click();
  await button('Send it to 127.0.0.1').click();
  await expect.element(button('Copy link')).toBeVisible();
  await closesSheet();

  await button('Add file').click();
  await button('Add a file server').click();
  await page.getByLabelText('Add a file server').fill('https://first.example');
  await button('Add file server').click();
  await expect.element(button('Remove first.example')).toBeVisible();
  await closesSheet();
  drop(await drawPicture());
  await button('Send it to 127.0.0.1 tea.png').click();
  await expect.element(page.getByText('tea.png attached.')).toBeInTheDocument();
});

test('what is dropped on a card waits for a board without a file server, and goes with one press', async () => {
  await startTestBoards('files without a server', { fileServers: [inject('files')] });
  await makesCard('Summer party', 'Borrow the lanterns');
  await button('Invite people').click();
  await button('Add file server').click();
  await expect.element(button('Copy link')).toBeVisible();
  await closesSheet();
  drop(await drawPicture());
  await expect.element(page.getByText('Waiting for a file server: this board has none yet.')).toBeVisible();
  expect(await problemsIn('.card-detail')).toEqual([]);
  await button('Send it to 127.0.0.1 tea.png').click();
  await expect.element(page.getByText('tea.png attached.')).toBeInTheDocument();
});

test('a board comes with its files, which stay on this device until the person shares them, and goes with them', async () => {
  const saved = watchSaving();
  await startTestBoards('files that were imported');
  const read = async () => new Blob(['twelve bytes']);
  const bundle = await buildFileBundle(exportWith(), read, new AbortController().signal);
  await button('Import a board').click();
  await userEvent.upload(
    page.getByLabelText('A board that was exported'),
    new File([JSON.stringify(bundle)], 'a.json'),
  );
  await button('Import').click();
  await page.getByRole('link', { name: 'Buy tea' }).click();
  await expect.element(page.getByRole('heading', { name: 'Imported files on this device' })).toBeVisible();
  expect(await problemsIn('.card-detail')).toEqual([]);
  await button('More for tea.png').click();
  await page.getByRole('menuitem', { name: 'Download imported copy' }).click();
  await expect.poll(() => saved.at(-1)?.text()).toBe('twelve bytes');

  await button('More board actions').click();
  await page.getByRole('menuitem', { name: 'Export board' }).click();
  await expect.element(button('Save readable file bundle')).toBeVisible();
  expect(await problemsIn('#board-export')).toEqual([]);
  await button('Save readable file bundle').click();
  await expect.element(page.getByText('Complete file bundle: 1 file contents included; 0 missing.')).toBeVisible();
  const [file] = parseFileBundle((await saved.at(-1)?.text()) ?? '').files;
  expect(file?.sha256).toBe(bundle.files[0]?.sha256);
  await closesSheet();

  await button('More for tea.png').click();
  await page.getByRole('menuitem', { name: 'Remove local imported copy' }).click();
  await expect.poll(() => document.getElementById('imported-files')).toBeNull();
  await expect.element(button('Add file')).toHaveFocus();
});
