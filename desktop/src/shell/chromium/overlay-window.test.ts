import { setTimeout as pause } from 'node:timers/promises';
import { expect, onTestFinished, test } from 'vitest';
import { useOwnDisplay } from '../../../../testing/own-display.ts';
import { click, countChanges, isWithin, openScreen, startOther, xdotool } from '../../../../testing/screen.ts';
import { startTestShell, TEST_ORIGIN } from '../../../../testing/test-shell.ts';
import type { ChildWindow } from '../shell.ts';

useOwnDisplay();
/** Only Linux has displays of which a test can have its own. */
const testOnScreen = test.runIf(process.platform === 'linux');

const BAR = { x: 0, y: 0, width: 200, height: 30 };
/** The place at which the engine opens a window when it is given none. */
const OPENS_AT = { x: 900, y: 600, width: 500, height: 300 };
/** The place of the main window, which turns grey for a moment whenever its page opens a window. */
const MAIN = { x: 1000, y: 20, width: 502, height: 322 };

/** On a busy machine the window manager may have a new window for one picture. That is seldom, but two tries may not be enough. */
const withManager = { retry: 3 };

testOnScreen('a window lies over all programs, and only where it has a shape', withManager, async () => {
  const windows: ChildWindow[] = [];
  const shell = await startTestShell({
    headless: false,
    window: { bounds: OPENS_AT },
    rules: {
      child: (url) => ({
        title: 'Test',
        frame: !url.includes('#tool'),
        bounds: { x: 300, y: 250, width: 200, height: 100 },
      }),
      opened(_url, window) {
        windows.push(window);
        window.setShape([BAR]);
      },
    },
  });
  onTestFinished(shell.close);
  await shell.main.load(`${TEST_ORIGIN}/j/`);
  await xdotool('search', '--name', '^Test$', 'windowmove', `${MAIN.x}`, `${MAIN.y}`);
  const other = await startOther('Another program');
  await shell.shell.openScreen();
  await xdotool('mousemove', '1599', '999');
  await pause(500);
  const screen = await openScreen();
  const before = await screen.read();

  let isOpening = true;
  // the pictures are compared later, because to count their points keeps this process from all other work
  const shown: Uint32Array[] = [];
  const watching = (async () => {
    while (isOpening) shown.push(await screen.read());
  })();
  await shell.evaluate(`{
    globalThis.tool = open('about:blank#tool', '', 'popup');
    tool.document.body.style.background = 'red';
    tool.pressed = 0;
    tool.addEventListener('mousedown', () => tool.pressed++);
  }`);
  await expect.poll(() => shell.evaluate('[tool.innerWidth, tool.innerHeight, tool.screenX]')).toEqual([200, 100, 300]);
  const seenBefore = shown.length;
  await expect.poll(() => shown.length).toBeGreaterThan(seenBefore + 10);
  isOpening = false;
  await watching;
  const allowed = [{ ...BAR, x: 300, y: 250 }, MAIN];
  for (const picture of shown) expect(countChanges(before, picture, (at) => !isWithin(at, ...allowed))).toBe(0);
  await expect.poll(async () => countChanges(before, await screen.read())).toBe(BAR.width * BAR.height);

  const tool = windows[0] as ChildWindow;
  const pressed = () => shell.evaluate<number>('tool.pressed');
  await click(400, 265);
  await click(400, 320);
  await expect.poll(async () => [await pressed(), other.presses()]).toEqual([1, 1]);

  // any other window of the program has its frame, as always
  await shell.evaluate(`{
    globalThis.plain = open('about:blank#plain', '', 'popup,width=400,height=300');
    plain.document.title = 'Popped out';
  }`);
  await expect.poll(() => xdotool('search', '--onlyvisible', '--name', '^Popped out$').catch(() => '')).not.toBe('');
  await shell.evaluate('plain.close()');
  await pause(300);

  // the engine takes the shape off a resized window; then a program fills the screen; then the person goes to another workspace
  tool.setBounds({ x: 300, y: 250, width: 260, height: 140 });
  await pause(300);
  await click(400, 370);
  await expect.poll(other.presses).toBe(2);
  await screen.fill(other.id);
  await pause(500);
  await click(400, 265);
  await click(1000, 700);
  await expect.poll(async () => [await pressed(), other.presses()]).toEqual([2, 3]);
  await xdotool('set_desktop', '1');
  await pause(300);
  await click(400, 265);
  await expect.poll(pressed).toBe(3);
});

testOnScreen('painted marks lie over the shared program, and take the pointer at times', async () => {
  const windows: ChildWindow[] = [];
  const bounds = { x: 200, y: 150, width: 400, height: 300 };
  const shell = await startTestShell({
    headless: false,
    window: { bounds: OPENS_AT },
    rules: {
      child: () => ({ title: 'Test', frame: false, bounds }),
      opened(_url, window) {
        windows.push(window);
        window.shapeByPicture();
      },
    },
  });
  onTestFinished(shell.close);
  await shell.main.load(`${TEST_ORIGIN}/j/`);
  const other = await startOther('Pointed at');
  await shell.shell.openScreen();
  await pause(300);
  const screen = await openScreen();
  const before = await screen.read();
  const paint = (x: number) => `{
    const canvas = tool.document.querySelector('canvas');
    canvas.width = 400;
    const pen = canvas.getContext('2d');
    pen.fillStyle = 'red';
    pen.fillRect(${x}, 100, 60, 40);
  }`;
  await shell.evaluate(`{
    globalThis.tool = open('about:blank#tool', '', 'popup');
    tool.document.body.innerHTML = '<canvas width="400" height="300" style="position: fixed; inset: 0"></canvas>';
    tool.told = [];
    for (const type of ['mousedown', 'mousemove', 'mouseup']) {
      tool.addEventListener(type, (event) => tool.told.push([type, event.clientX, event.clientY, event.buttons].join(' ')));
    }
  }`);
  await shell.evaluate(paint(50));
  const changed = async (part = bounds) => countChanges(before, await screen.read(), (at) => isWithin(at, part));
  await expect.poll(() => changed()).toBe(2400);
  await shell.evaluate(paint(200));
  const part = { x: 400, y: 250, width: 60, height: 40 };
  await expect.poll(() => changed(part)).toBe(2400);
  expect(await changed()).toBe(2400);

  // the pointer goes through, also where something is painted
  const marks = windows[0] as ChildWindow;
  await click(420, 270);
  await expect.poll(other.presses).toBe(1);
  marks.takeMouse(true);
  await pause(200);
  await shell.evaluate('tool.told.length = 0');
  await xdotool('mousemove', '300', '200', 'mousedown', '1', 'mousemove', '350', '220', 'mouseup', '1');
  await expect
    .poll(() => shell.evaluate('tool.told'))
    .toEqual(['mousemove 100 50 0', 'mousedown 100 50 1', 'mousemove 150 70 1', 'mouseup 150 70 0']);
  marks.takeMouse(false);
  await pause(100);
  await click(300, 200);
  await expect.poll(other.presses).toBe(2);

  // a third program comes over both
  marks.above(`window:${other.id}:0`);
  await startOther('In front');
  await shell.evaluate(paint(100));
  await pause(500);
  // the title has changed
  const below = { ...bounds, y: bounds.y + 50 };
  expect(await changed(below)).toBe(0);
  await xdotool('windowactivate', '--sync', other.id);
  await expect.poll(() => changed(below)).toBe(2400);
});
