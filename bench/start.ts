import { type ChildProcess, execFile, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import type { Readable, Writable } from 'node:stream';
import { setTimeout as pause } from 'node:timers/promises';
import { promisify } from 'node:util';
import { Connection } from '../desktop/src/shell/chromium/connection.ts';
import { findBrowser } from '../desktop/src/shell/find-browser.mjs';
import { makePackage } from '../testing/release.ts';
import { memoryOf } from './processes.ts';

export type Start = { readonly milliseconds: number; readonly megabytes: number };

/** A window that has opened, and how long that took. */
export type Opened = { readonly milliseconds: number; readonly pid: number; close(): Promise<void> };

export const PROGRAM = resolve(import.meta.dirname, '../dist/desktop/main.js');
/** Until both have come to rest: what a window still allocates right after its start says little. */
const SETTLE_MS = 1000;

/** The program as `npm start` runs it, until its page has loaded. */
export const startProgram = (folder: string) => startCommand(folder, process.execPath, PROGRAM);

/** Makes the package, and gives the executable that people get with it. */
export async function installProgram(folder: string): Promise<string> {
  const archive = await makePackage('linux', '0.0.1', folder, '');
  await promisify(execFile)('tar', ['-xzf', archive, '-C', folder]);
  return join(folder, `Quendle-linux-${process.arch}`, 'quendle');
}

export async function startCommand(folder: string, command: string, ...args: readonly string[]): Promise<Opened> {
  const began = performance.now();
  const program = spawn(command, [...args, `--user-data-dir=${folder}`], {
    stdio: ['ignore', 'ignore', 'inherit', 'ipc'],
    // an installed program enters the menu of whoever starts it
    env: { ...process.env, XDG_DATA_HOME: join(folder, 'data'), XDG_CONFIG_HOME: join(folder, 'config') },
  });
  await Promise.race([once(program, 'message'), failure(program)]);
  return opened(program, began, () => program.kill('SIGTERM'));
}

/** For an engine that does nothing by itself. */
export const bareFlags = (folder: string): readonly string[] => [
  `--user-data-dir=${folder}`,
  '--no-first-run',
  '--disable-background-networking',
  '--disable-component-update',
  '--disable-sync',
  ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
];

/** The same engine with a new window and a page that holds nothing. */
export async function startBareEngine(folder: string): Promise<Opened> {
  const began = performance.now();
  const flags = [...bareFlags(folder), '--remote-debugging-pipe', '--app=data:text/html,<title>Blank</title>'];
  const engine = spawn(findBrowser() ?? 'chromium', flags, { stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'] });
  const connection = new Connection(engine.stdio[3] as Writable, engine.stdio[4] as Readable);
  const { browser } = connection;
  await Promise.race([blankPageLoaded(), failure(engine)]);
  return opened(engine, began, () => void browser.send('Browser.close'));

  async function blankPageLoaded(): Promise<void> {
    const attached = new Promise<string>((resolve) => {
      browser.on('Target.attachedToTarget', ({ sessionId, targetInfo }) => {
        if (targetInfo.type === 'page') resolve(sessionId);
      });
    });
    await browser.send('Target.setAutoAttach', { autoAttach: true, waitForDebuggerOnStart: false, flatten: true });
    const page = connection.session(await attached);
    const expression =
      "new Promise((done) => document.readyState === 'complete' ? done() : addEventListener('load', done))";
    await page.send('Runtime.evaluate', { expression, awaitPromise: true });
  }
}

function opened(started: ChildProcess, began: number, close: () => void): Opened {
  return {
    milliseconds: performance.now() - began,
    pid: started.pid as number,
    async close() {
      const ended = once(started, 'exit');
      close();
      await ended;
    },
  };
}

/** Looks at its memory, too, and closes it. */
export async function measure({ milliseconds, pid, close }: Opened): Promise<Start> {
  await pause(SETTLE_MS);
  const megabytes = memoryOf(pid);
  await close();
  return { milliseconds, megabytes };
}

async function failure(started: ChildProcess): Promise<never> {
  const [code] = await once(started, 'exit');
  throw new Error(`It ended with code ${code} before its window had loaded`);
}

export async function inNewFolder<T>(use: (folder: string) => Promise<T>): Promise<T> {
  const folder = await mkdtemp(join(tmpdir(), 'quendle-bench-'));
  try {
    return await use(folder);
  } finally {
    await rm(folder, { recursive: true, maxRetries: 5 });
  }
}
