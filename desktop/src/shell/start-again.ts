import { spawn } from 'node:child_process';
import type { Helper } from './shell.ts';

export type StartAgain = {
  readonly args: readonly string[];
  /** The installed program's executable. Without one this process runs from a script. */
  readonly installed?: string | undefined;
  readonly next?: string | Helper | undefined;
  /** How long `next` may take to open, in milliseconds. */
  readonly opensWithin?: number | undefined;
};

/** A version that shows no window by then never will, and the person has none to look at. */
const OPENS_WITHIN_MS = 60_000;

/** Starts the program anew, on its own from the first moment. Waits until `next` has opened: until then it may fail. */
export async function startAgain({ args, installed, next, opensWithin = OPENS_WITHIN_MS }: StartAgain): Promise<void> {
  if (typeof next === 'object') return start(next.helper, next.args);
  if (next && (await opens(next, args, opensWithin))) return;
  const script = installed ? [] : [...process.execArgv, process.argv[1] as string];
  start(installed ?? process.execPath, [...script, ...args]);
}

const start = (program: string, args: readonly string[]) =>
  spawn(program, args, { detached: true, stdio: 'ignore', windowsHide: true }).unref();

/**
 * False when the program ended with an error before its window was open, or had to be ended because it never opened one. Only one
 * program may have the profile open, so this waits until that one is gone.
 */
function opens(program: string, args: readonly string[], within: number): Promise<boolean> {
  return new Promise((resolve) => {
    const child = spawn(program, args, { detached: true, stdio: ['ignore', 'ignore', 'ignore', 'ipc'] });
    const timer = setTimeout(() => child.kill('SIGKILL'), within);
    const tell = (isOpen: boolean) => {
      clearTimeout(timer);
      resolve(isOpen);
    };
    child.once('message', () => tell(true));
    child.once('error', () => tell(false));
    child.once('exit', (code) => tell(code === 0));
  });
}
