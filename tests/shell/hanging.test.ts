import { setTimeout as pause } from 'node:timers/promises';
import { expect, test, vi } from 'vitest';
import type { UpdaterState } from '../../lib/desktop-bridge.ts';
import { PATIENCE_MS } from '../../testing/patience.ts';
import { startTestShell, TEST_ORIGIN, type TestShell } from '../../testing/test-shell.ts';

const HOME = `${TEST_ORIGIN}/j/`;

async function startHanging() {
  const shell = await startTestShell();
  await shell.main.load(HOME);
  shell.main.on('closed', () => shell.shell.quit()); // as the program does
  shell.page.send('Runtime.evaluate', { expression: 'for (;;);' }).catch(() => {}); // ends with the page
  await pause(100);
  return shell;
}

/** Presses a button of the small window that asks about the page, again and again until it is enough. */
async function pressInQuestion(page: TestShell['page'], name: string, isEnough: () => boolean): Promise<void> {
  const question = async () => {
    const { targetInfos } = await page.send('Target.getTargets');
    return targetInfos.find(({ url }) => url === `${TEST_ORIGIN}/`)?.targetId;
  };
  // asked once: the window has its address, loses it for a moment, and has it again while it loads
  const targetId = (await vi.waitUntil(question, { timeout: PATIENCE_MS })) as string;
  const { sessionId } = await page.send('Target.attachToTarget', { targetId });
  // what is hidden has no text
  const press = `[...document.querySelectorAll('button')].find((each) => each.innerText === '${name}')?.click()`;
  const message = JSON.stringify({ id: 1, method: 'Runtime.evaluate', params: { expression: press } });
  while (!isEnough()) {
    await page.send('Target.sendMessageToTarget', { sessionId, message }).catch(() => {}); // closed by now
    await pause(200);
  }
}

test('the close button of a page that hangs asks the person, and then ends the program', async () => {
  const { page, main, close } = await startHanging();
  let closed = false;
  main.on('closed', () => {
    closed = true;
  });
  await page.send('Page.close');

  await pressInQuestion(page, 'Close Quendle', () => closed);
  await close();
});

test('a page that never begins can be left for a newer version, as soon as that is there', async () => {
  const done: string[] = [];
  let phase: UpdaterState['phase'] = 'checking';
  const { page, main, close } = await startTestShell({
    pages: { '/j/': '<p id="shell" inert></p>' },
    rules: {
      hasBegun: `!document.querySelector('#shell[inert]')`,
      updates: {
        check: () => void done.push('check'),
        state: () => ({ phase }),
        async install() {
          done.push('install');
          return done.length > 2;
        },
      },
    },
  });
  await main.load(HOME);
  const isReady = () => {
    phase = 'ready';
    return done.length > 2; // the first try fails
  };
  await pressInQuestion(page, 'Restart', isReady);
  expect(done).toEqual(['check', 'install', 'install']);
  await close();
});

test('quitting does not wait for a page that hangs', async () => {
  const { close, shell } = await startHanging();
  let asked = 0;
  shell.beforeQuit(async () => {
    asked++;
    return true;
  });
  await close();
  expect(asked).toBe(1);
});

test('a page that crashed is back by itself, with its bridge; one that crashes again at once is left to the person', async () => {
  const shell = await startTestShell({ preload: 'window.bridge = true' });
  const { main, page } = shell;
  await main.load(HOME);
  let documents = 0;
  let crashes = 0;
  main.on('document', () => documents++);
  main.on('gone', () => crashes++);
  const crash = () => void page.send('Page.crash').catch(() => {}); // a crashed page does not answer
  crash();
  await expect.poll(() => documents).toBe(1);
  expect(await shell.evaluate('window.bridge')).toBe(true);
  crash();
  await expect.poll(() => crashes).toBe(2);
  await pause(1000);
  expect(documents).toBe(1);
  await shell.close();
});
