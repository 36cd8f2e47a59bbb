import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { startTestShell, TEST_ORIGIN, type TestShell } from '../../../../testing/test-shell.ts';
import type { MenuRole } from '../shell.ts';
import { runStandardItem } from './standard-items.ts';

let shell: TestShell;
const close = vi.fn();
const quit = vi.fn();
const run = (role: MenuRole) => runStandardItem(role, { page: shell.page, platform: 'linux', close, quit });

beforeAll(async () => {
  shell = await startTestShell({ pages: { '/j/': '<input value="typed" autofocus>' } });
  await shell.main.load(`${TEST_ORIGIN}/j/`);
});
afterAll(() => shell.close());

test('editing items work on the field with the focus, and need no permission for the clipboard', async () => {
  const value = () => shell.evaluate<string>('document.querySelector("input").value');
  await shell.evaluate('document.querySelector("input").focus()');
  const steps: [MenuRole, string][] = [
    ['selectAll', 'typed'],
    ['cut', ''],
    ['paste', 'typed'],
    ['pasteAndMatchStyle', 'typedtyped'],
    ['undo', 'typed'],
    ['redo', 'typedtyped'],
    ['selectAll', 'typedtyped'],
    ['delete', ''],
  ];
  for (const [role, expected] of steps) {
    await run(role);
    expect([role, await value()]).toEqual([role, expected]);
  }
});

test('the menu’s items zoom the page and fill the screen', async () => {
  const zoom = async () => (await shell.page.send('Page.getLayoutMetrics')).cssVisualViewport.zoom;
  await run('zoomIn');
  await expect.poll(zoom).toBeCloseTo(1.1);
  await run('resetZoom');
  await expect.poll(zoom).toBe(1);
  const state = async () => (await shell.page.send('Browser.getWindowForTarget')).bounds.windowState;
  for (const expected of ['fullscreen', 'normal']) {
    await run('togglefullscreen');
    await expect.poll(state).toBe(expected);
  }
});
