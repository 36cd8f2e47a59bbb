import { test } from 'vitest';
import { startTestShell, TEST_ORIGIN } from '../../../../testing/test-shell.ts';

test('a message to a page whose engine dies is dropped without a failure', async () => {
  const { shell, main, close } = await startTestShell();
  await main.load(`${TEST_ORIGIN}/j/`);
  const closed = new Promise<void>((resolve) => void main.on('closed', resolve));
  process.kill((await shell.engine()) as number, 'SIGKILL');
  // the engine is gone before it has answered
  for (let time = 0; time < 100; time++) main.send('desktop:open-room', 'ab');
  await closed;
  await close();
});

test('a message to a page that loads anew is dropped, and the window can close meanwhile', async () => {
  const again = 'setTimeout(() => { location.reload(); for (const at = Date.now(); Date.now() < at + 15; ); })';
  const { main, close } = await startTestShell({ pages: { '/j/': `<title>Test</title><script>${again}</script>` } });
  main.load(`${TEST_ORIGIN}/j/`).catch(() => {}); // the page never loads
  for (let time = 0; time < 500; time++) {
    main.send('desktop:open-room', 'ab');
    await new Promise((resolve) => setTimeout(resolve, 1));
  }
  await close();
});
