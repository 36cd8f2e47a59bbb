import { spawn } from 'node:child_process';
import type { Helper } from './shell.ts';

export type StartAgain = {
  readonly args: readonly string[];
  /** The installed program's executable. Without one this process runs from a script. */
  readonly installed?: string | undefined;
  readonly next?: string | Helper | undefined;
};

/** Starts the program anew, on its own from the first moment. Waits until `next` has opened: until then it may fail. */
export async function startAgain({ args, installed, next }: StartAgain): Promise<void> {
  if (typeof next === 'object') return start(next.helper, next.args);
  if (next && (await opens(next, args))) return;
  const script = installed ? [] : [...process.execArgv, process.argv[1] as string];
  start(installed ?? process.execPath, [...script, ...args]);
}

const start = (program: string, args: readonly string[]) =>
  spawn(program, args, { detached: true, stdio: 'ignore', windowsHide: true }).unref();

/** False when the program ended with an error before its window was open. */
function opens(program: string, args: readonly string[]): Promise<boolean> {
  return new Promise((resolve) => {
    const child = spawn(program, args, { detached: true, stdio: ['ignore', 'ignore', 'ignore', 'ipc'] });
    child.once('message', () => resolve(true));
    child.once('error', () => resolve(false));
    child.once('exit', (code) => resolve(code === 0));
  });
}
