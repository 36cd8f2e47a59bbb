import { test } from 'vitest';
import { startTestShell, TEST_ORIGIN } from '../../../../testing/test-shell.ts';

test('what is being said to a page whose engine dies comes to nothing, and that is no failure', async () => {
  const { shell, main, close } = await startTestShell();
  await main.load(`${TEST_ORIGIN}/j/`);
  const closed = new Promise<void>((resolve) => void main.on('closed', resolve));
  process.kill((await shell.engine()) as number, 'SIGKILL');
  // it is gone before it has answered
  for (let time = 0; time < 100; time++) main.send('desktop:open-room', 'ab');
  await closed;
  await close();
});
