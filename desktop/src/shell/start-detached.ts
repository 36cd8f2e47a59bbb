import { spawn } from 'node:child_process';

/**
 * Starts another program without a shell; it has no input or output and outlives this one. True once it runs. With
 * `failsWithin`, a program that reports an error within so many milliseconds counts as not started.
 */
export function startDetached(command: string, args: readonly string[], failsWithin = 0): Promise<boolean> {
  return new Promise((resolve) => {
    const child = spawn(command, args, { detached: true, stdio: 'ignore' });
    child.once('error', () => resolve(false));
    child.once('exit', (code) => resolve(code === 0));
    child.once('spawn', () => setTimeout(resolve, failsWithin, true));
    child.unref();
  });
}
