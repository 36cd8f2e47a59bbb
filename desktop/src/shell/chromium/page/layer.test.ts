/*
 * Runs the layer in a whole shell and drives it with input sent through the engine's protocol,
 * which arrives as trusted events, as the accelerators and context menus demand. One shell and one
 * loaded page serve all tests in turn. The rules and menu items write what reaches the desktop
 * into `clicks`, `chosen` and `outside`, and the tests poll these, since messages cross between
 * processes.
 */
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { startTestShell, TEST_ORIGIN, type TestShell } from '../../../../../testing/test-shell.ts';
import type { ContextClick } from '../../shell.ts';
import { Connection, type Session } from '../connection.ts';

const CONTROL = 2;
const FIELD = '<title>Field</title><input style="position: absolute; top: 0; left: 0" value="typed">';
/**
 * The page writes its window anew, which takes all listeners away. The engine drops what the mouse does in a window that
 * it has not drawn yet.
 */
const WRITE = `const opened = open('about:blank', '', 'popup');
  opened.document.open();
  opened.document.write(${JSON.stringify(FIELD)});
  opened.document.close();
  opened.document.querySelector('input').focus();
  new Promise((drawn) => opened.requestAnimationFrame(() => opened.requestAnimationFrame(drawn)))`;

let shell: TestShell;
const clicks: ContextClick[] = [];
const chosen: string[] = [];
const outside: string[] = [];
/**
 * The spy still calls the real method. It only records the sessions made, so that a test can get
 * hold of the one for a new window.
 */
const sessions = vi.spyOn(Connection.prototype, 'session');

beforeAll(async () => {
  // Frame and field both sit in the top left corner, so a click at 20, 15 hits the field here as
  // well as in the written window.
  shell = await startTestShell({
    pages: { '/j/': `<iframe src="/j/board" style="position: absolute; top: 0; left: 0"></iframe>`, '/j/board': FIELD },
    rules: {
      outside: (url) => void outside.push(url),
      contextMenu(click) {
        clicks.push(click);
        return [{ label: 'Look up', click: () => void chosen.push('Look up') }];
      },
    },
  });
  shell.main.menu([
    { label: 'File', submenu: [{ label: 'New', accelerator: 'CmdOrCtrl+N', click: () => void chosen.push('New') }] },
  ]);
  await shell.main.load(`${TEST_ORIGIN}/j/`);
});
afterAll(() => shell.close());
beforeEach(() => {
  // Emptied in place, because the rules and menu items hold on to these very arrays.
  for (const list of [clicks, chosen, outside]) list.length = 0;
});

const NUMBERS: Record<string, number> = { Escape: 27, Enter: 13 };
const press = async (page: Session, key: string, modifiers = 0) => {
  // For `n` the number is that of `N`, 78. The accelerator matches by `key`, so `code` need not
  // name the physical key.
  const event = { key, code: key, modifiers, windowsVirtualKeyCode: NUMBERS[key] ?? key.toUpperCase().charCodeAt(0) };
  await page.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', ...event });
  await page.send('Input.dispatchKeyEvent', { type: 'keyUp', ...event });
};
const rightClick = async (page: Session) => {
  const event = { x: 20, y: 15, button: 'right', clickCount: 1 } as const;
  await page.send('Input.dispatchMouseEvent', { type: 'mousePressed', ...event });
  await page.send('Input.dispatchMouseEvent', { type: 'mouseReleased', ...event });
};

test.each([
  ['a frame', async () => shell.page],
  [
    'a window that the page writes',
    async () => {
      await shell.evaluate(WRITE);
      // The window written last made the latest session. `WRITE` ends in a promise for two drawn
      // frames, so the mouse is not sent too early.
      return sessions.mock.results.at(-1)?.value as Session;
    },
  ],
])('menus work in %s', async (_, open) => {
  const page = await open();
  await rightClick(page);
  await expect.poll(() => clicks).toMatchObject([{ editable: true, canPaste: true, canCopy: false }]);
  await expect
    .poll(async () => {
      // The menu is drawn only after the desktop has answered, and keys pressed before that are
      // lost to it, so the pair is repeated until the choice arrives.
      await press(page, 'ArrowDown');
      await press(page, 'Enter');
      return chosen;
    })
    .toEqual(['Look up']);
  // The accelerator belongs to the main window's menu, yet must work from this document too.
  await press(page, 'n', CONTROL);
  await expect.poll(() => chosen).toEqual(['Look up', 'New']);
});

test('the menu bar opens for a key pressed in a frame', async () => {
  await shell.evaluate(`document.querySelector('iframe').contentDocument.querySelector('input').focus()`);
  for (const key of ['F10', 'ArrowDown', 'Enter']) await press(shell.page, key);
  await expect.poll(() => chosen).toEqual(['New']);
});

test('the menu waits for an open question', async () => {
  const answer = shell.main.ask({ message: 'Leave?', detail: '', buttons: ['Stay', 'Leave'] });
  // Gives the question a frame to be drawn before the first key.
  await shell.evaluate('new Promise(requestAnimationFrame)');
  await press(shell.page, 'n', CONTROL);
  await press(shell.page, 'Escape');
  // Escape answers with the index of the first button, `Stay`.
  expect(await answer).toBe(0);
  await press(shell.page, 'n', CONTROL);
  // Just one `New`, from the second press: the first, made while the question was open, must not
  // be carried out later.
  await expect.poll(() => chosen).toEqual(['New']);
});

test('addresses outside the program are handed over, whichever way the page opens them', async () => {
  await shell.evaluate(`open('https://example.org/opened')`);
  await shell.evaluate(`document.body.append(Object.assign(document.createElement('a'), {
    href: 'https://example.org/link', target: '_blank' })), document.querySelector('a').click()`);
  await shell.evaluate(`location.href = 'https://example.org/gone'`);
  // The three addresses come by different ways, so their order is not fixed; sorting makes it
  // gone, link, opened.
  await expect
    .poll(() => [...outside].sort())
    .toEqual(['gone', 'link', 'opened'].map((path) => `https://example.org/${path}`));
  // Setting `location.href` must not take the window off its own page.
  expect(shell.main.url()).toBe(`${TEST_ORIGIN}/j/`);
});
