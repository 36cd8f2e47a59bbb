import { expect, test } from 'vitest';
import { useOwnDisplay } from '../../testing/own-display.ts';
import { xdotool } from '../../testing/screen.ts';
import { startTestShell, TEST_ORIGIN } from '../../testing/test-shell.ts';

useOwnDisplay();

test.runIf(process.platform === 'linux')(
  'a window on the screen: its place, its menu keys and its close button',
  async () => {
    const asked: string[] = [];
    const chosen: string[] = [];
    let closed = false;
    const shell = await startTestShell({
      headless: false,
      pages: { '/j/': '<title>A window of a test</title><textarea autofocus></textarea>' },
      window: { bounds: { x: 100, y: 80, width: 900, height: 600 }, minimum: { width: 500, height: 400 } },
      rules: {
        async close() {
          const { bounds, maximized } = shell.main.state();
          asked.push(`${bounds.x},${bounds.y} ${bounds.width}x${bounds.height} ${maximized}`);
          const question = { message: 'Close?', detail: `Question ${asked.length}`, buttons: ['Stay', 'Close'] };
          return (await shell.main.ask(question)) === 1;
        },
      },
    });
    shell.main.on('closed', () => {
      closed = true;
    });
    await shell.main.load(`${TEST_ORIGIN}/j/`);
    const click = () => void chosen.push('new room');
    shell.main.menu([{ label: 'File', submenu: [{ label: 'New room', accelerator: 'CmdOrCtrl+N', click }] }]);
    const find = () => xdotool('search', '--onlyvisible', '--name', 'A window of a test');
    await expect.poll(find).not.toBe('');
    const window = await find();
    await xdotool('windowactivate', '--sync', window);

    // keys of a browser: no other window, no new load
    await shell.evaluate(`window.visit = 'first'`);
    await xdotool('key', '--delay', '50', 'ctrl+n', 'ctrl+t', 'F5', 'ctrl+r', 'ctrl+w');
    await expect.poll(() => chosen).toEqual(['new room']);
    expect(await find()).toBe(window);
    expect(await shell.evaluate('visit')).toBe('first');

    // smaller than allowed, then maximised: the place to come back to is the one before
    await xdotool('windowmove', window, '200', '150', 'windowsize', window, '300', '200');
    await expect.poll(() => shell.main.state().bounds).toMatchObject({ width: 500, height: 400 });
    await shell.page
      .send('Browser.getWindowForTarget')
      .then(({ windowId }) =>
        shell.page.send('Browser.setWindowBounds', { windowId, bounds: { windowState: 'maximized' } }),
      );
    await expect.poll(() => shell.main.state().maximized).toBe(true);

    const press = async (...keys: string[]) => {
      const before = asked.length;
      await xdotool('key', 'alt+F4');
      await expect.poll(() => asked.length).toBe(before + 1);
      await expect.poll(() => shell.evaluate('document.activeElement.localName')).toBe('div');
      await xdotool('key', '--delay', '50', ...keys);
    };
    await press('Escape');
    await press('Return'); // the safe button has the focus
    expect(closed).toBe(false);
    await press('Tab', 'Return');
    await expect.poll(() => closed).toBe(true);
    expect(asked).toEqual(Array(3).fill('200,150 500x400 true'));
    await shell.close();
  },
);
