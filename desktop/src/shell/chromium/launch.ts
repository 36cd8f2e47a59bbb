import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { readFile, readlink } from 'node:fs/promises';
import { join } from 'node:path';
import type { Readable, Writable } from 'node:stream';
import { setTimeout as delay } from 'node:timers/promises';
import { Connection } from './connection.ts';
import { prepareProfile } from './engine-profile.ts';
import { type EngineOptions, engineFlags } from './flags.ts';

export type Engine = {
  readonly connection: Connection;
  readonly pid: number;
  /** Rejects when the engine is too old, or with what it said when it ended at once. Commands need not wait for it. */
  readonly started: Promise<void>;
  /** Resolves once the process is gone and its storage is written. */
  readonly ended: Promise<void>;
  close(): Promise<void>;
};

const CLOSES_WITHIN = 10_000;
/** An engine whose program was killed needs a moment to notice. */
const EARLIER_RUN_ENDS_WITHIN = 10_000;
const LONGEST_COMPLAINT = 2000;
/** The oldest version of the engine for which the pages are built. */
const OLDEST_VERSION = 133;

export async function launchEngine(options: EngineOptions): Promise<Engine> {
  await earlierRunEnds(options.folder);
  const crashes = await prepareProfile(options.folder);
  const engine = spawn(options.program, engineFlags(options, process.getuid?.() === 0), {
    // Control+C in a terminal is for this process, which closes the engine in its own time
    detached: true,
    stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'],
    env: { ...process.env, BREAKPAD_DUMP_LOCATION: crashes },
  });
  let complaint = '';
  engine.stderr?.setEncoding('utf8').on('data', (text: string) => {
    complaint = (complaint + text).slice(-LONGEST_COMPLAINT);
  });
  await once(engine, 'spawn');
  const ended = once(engine, 'exit').then(() => {});
  const connection = new Connection(engine.stdio[3] as Writable, engine.stdio[4] as Readable);
  const started = connection.browser.send('Browser.getVersion').then(
    ({ product }) => checkVersion(product),
    async () => {
      await ended;
      throw new Error(`The browser engine did not start. ${complaint.trim()}`);
    },
  );
  started.catch(() => {}); // every other command fails as well
  return {
    connection,
    pid: engine.pid as number,
    started,
    ended,
    async close() {
      // killed, it would lose the last seconds of what pages stored
      connection.browser.send('Browser.close').catch(() => {}); // the engine may be gone before it answers
      const timer = setTimeout(() => engine.kill('SIGKILL'), CLOSES_WITHIN);
      await ended;
      clearTimeout(timer);
    },
  };
}

/** `product` is such as `Chrome/133.0.6943.0`. */
export function checkVersion(product: string): void {
  const version = Number(/\/(\d+)/.exec(product)?.[1]);
  if (version < OLDEST_VERSION) {
    throw new Error(`Quendle needs Chromium or Chrome ${OLDEST_VERSION} or newer. Version ${version} is installed.`);
  }
}

/**
 * A second engine on one folder would hand its window to the first, which belongs to no program any more. One that hangs does not notice
 * that, and is ended.
 */
export async function earlierRunEnds(folder: string, within = EARLIER_RUN_ENDS_WITHIN): Promise<void> {
  const began = Date.now();
  for (let engine = await engineOn(folder); engine; engine = await engineOn(folder)) {
    const waited = Date.now() - began;
    if (waited > 2 * within) throw new Error('The browser engine of an earlier run has not ended');
    if (waited > within) kill(engine);
    await delay(50);
  }
}

function kill(pid: number): void {
  try {
    process.kill(pid, 'SIGKILL');
  } catch {
    // it has just ended
  }
}

/** The process that has the folder open. */
async function engineOn(folder: string): Promise<number | null> {
  // the engine's own lock, a link to `<computer>-<process>`, stays behind when it crashes
  const holder = await readlink(join(folder, 'SingletonLock')).catch(() => '');
  const pid = /-(\d+)$/.exec(holder)?.[1];
  if (!pid) return null;
  const command = await readFile(`/proc/${pid}/cmdline`, 'utf8').catch(() => '');
  return command.split('\0').includes(`--user-data-dir=${folder}`) ? Number(pid) : null;
}
