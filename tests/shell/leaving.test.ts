import { expect, test } from 'vitest';
import { startTestShell, TEST_ORIGIN, type TestShell } from '../../testing/test-shell.ts';

const HOME = `${TEST_ORIGIN}/j/`;
const DRAFT = `onbeforeunload = (event) => event.preventDefault(); document.title = 'Draft'; 0`;

/** The close button asks the page the same way. */
const pressClose = ({ page }: TestShell) => page.send('Page.close');

async function start(answers: { close?: boolean[]; unload?: boolean[] }) {
  const asked: string[] = [];
  const next = (what: string, list: boolean[] = []) => {
    asked.push(what);
    return list.shift() ?? true;
  };
  const shell = await startTestShell({
    rules: {
      close: async () => next('close', answers.close),
      unload: async () => next('unload', answers.unload),
    },
  });
  let closed = false;
  shell.main.on('closed', () => {
    closed = true;
  });
  await shell.main.load(HOME);
  return { shell, asked, isClosed: () => closed };
}

test('the window closes once the program agrees, and the page with its draft', async () => {
  const { shell, asked, isClosed } = await start({ close: [false], unload: [false] });
  await pressClose(shell);
  await expect.poll(() => asked).toEqual(['close']);

  await shell.evaluate(DRAFT);
  await pressClose(shell);
  await expect.poll(() => asked).toEqual(['close', 'close', 'unload']);
  expect(await shell.evaluate('document.title')).toBe('Draft');
  expect(isClosed()).toBe(false);

  // twice at once is once
  void pressClose(shell);
  shell.main.close();
  await expect.poll(isClosed).toBe(true);
  expect(asked).toEqual(['close', 'close', 'unload', 'close', 'unload']);
  await shell.close();
});

test('a page that loads itself anew asks the person in the engine’s own way, and never the program', async () => {
  const { shell, asked, isClosed } = await start({ close: [false] });
  const visit = shell.evaluate('window.visit = 1');
  await visit;
  await shell.evaluate('setTimeout(() => location.reload()), 0');
  await expect.poll(() => shell.evaluate('typeof visit')).toBe('undefined');

  await shell.evaluate(DRAFT);
  const dialog = new Promise<void>((resolve) => void shell.page.on('Page.javascriptDialogOpening', () => resolve()));
  await shell.evaluate('setTimeout(() => location.reload()), 0');
  await dialog;
  await shell.page.send('Page.handleJavaScriptDialog', { accept: false });
  expect(asked).toEqual([]);

  // after all of which the close button still asks
  await pressClose(shell);
  await expect.poll(() => asked).toEqual(['close']);
  expect(isClosed()).toBe(false);
  await shell.close();
});

test('a page that is being loaded anew has nothing against closing', async () => {
  const { shell, asked, isClosed } = await start({});
  await shell.evaluate('setTimeout(() => location.reload()), 0');
  shell.main.close();
  await expect.poll(isClosed).toBe(true);
  expect(asked).toEqual(['close']);
  await shell.close();
});
