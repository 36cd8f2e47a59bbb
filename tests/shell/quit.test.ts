import { expect, test } from 'vitest';
import { startTestShell, TEST_ORIGIN } from '../../testing/test-shell.ts';

const isRunning = (pid: number) => {
  try {
    return process.kill(pid, 0);
  } catch {
    return false;
  }
};

test('the program ends when it and its window agree, and the engine before it', async () => {
  const answers = { quit: [false, true, true], close: [false, true] };
  const asked: string[] = [];
  let runningAtExit: boolean | undefined;
  let pid = 0;
  let exited = () => {};
  const ended = new Promise<void>((resolve) => {
    exited = resolve;
  });
  const { shell, main } = await startTestShell({
    exit() {
      runningAtExit = isRunning(pid);
      exited();
    },
    rules: {
      async close() {
        asked.push('close');
        return answers.close.shift() ?? true;
      },
    },
  });
  shell.beforeQuit(async () => {
    asked.push('quit');
    return answers.quit.shift() ?? true;
  });
  pid = (await shell.engine()) ?? 0;
  await main.load(`${TEST_ORIGIN}/j/`);
  main.on('closed', () => shell.quit()); // as the program does

  shell.quit();
  await expect.poll(() => asked).toEqual(['quit']);
  shell.quit();
  await expect.poll(() => asked).toEqual(['quit', 'quit', 'close']);
  expect(isRunning(pid)).toBe(true);
  shell.quit();
  await ended;
  expect(asked).toEqual(['quit', 'quit', 'close', 'quit', 'close']);
  expect(runningAtExit).toBe(false);
});
