import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { readFile, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { PassThrough, Writable } from 'node:stream';
import { setTimeout as pause } from 'node:timers/promises';
import { WebSocket } from 'ws';
import { Connection, EngineError, type Session } from '../desktop/src/shell/chromium/connection.ts';
import { findBrowser } from '../desktop/src/shell/find-browser.mjs';

/** The program as a command starts it, and a look into its page while it starts. */
export type WatchedProgram = {
  /** What `Date.now()` said when the command was given. */
  readonly began: number;
  /** In whatever page the window shows once the script can end there. */
  evaluate<T>(expression: string): Promise<T>;
  close(): Promise<void>;
};

const LOOK_MS = 5;

export async function startWatched(
  profile: string,
  [command, ...args]: readonly [string, ...string[]],
  env: NodeJS.ProcessEnv,
): Promise<WatchedProgram> {
  const engine = join(profile, 'engine-with-a-port');
  const portFile = join(profile, 'engine/DevToolsActivePort');
  // the program keeps its own way to the engine for itself, so the engine opens a second one
  await writeFile(engine, `#!/bin/sh\nexec '${findBrowser()}' "$@" --remote-debugging-port=0\n`, { mode: 0o700 });
  await rm(portFile, { force: true });

  const began = Date.now();
  const program = spawn(command, args, {
    stdio: ['ignore', 'ignore', 'inherit'],
    env: { ...process.env, ...env, CHROMIUM: engine },
  });
  const ended = once(program, 'exit');
  const socket = new WebSocket(await pageAddress(program, portFile));
  await once(socket, 'open');
  const page = sessionOver(socket);
  return {
    began,
    evaluate: (expression) => evaluate(page, expression),
    async close() {
      await page.send('Browser.close');
      await ended;
    },
  };
}

async function pageAddress(program: ChildProcess, portFile: string): Promise<string> {
  while (program.exitCode === null && program.signalCode === null) {
    const [port, isWhole] = (await readFile(portFile, 'utf8').catch(() => '')).split('\n');
    const targets = isWhole ? await (await fetch(`http://127.0.0.1:${port}/json/list`)).json() : [];
    const page = targets.find(({ type }: { type: string }) => type === 'page');
    if (page) return page.webSocketDebuggerUrl;
    await pause(LOOK_MS);
  }
  throw new Error('The program ended before its window was open');
}

/** The same messages as through the engine's pipe, but without a NUL byte at their end. */
function sessionOver(socket: WebSocket): Session {
  const fromEngine = new PassThrough();
  const toEngine = new Writable({
    write: (message: Buffer, _encoding, done) => socket.send(message.subarray(0, -1), { binary: false }, done),
  });
  socket.on('message', (data) => fromEngine.write(`${data}\0`)).on('close', () => fromEngine.end());
  return new Connection(toEngine, fromEngine).browser;
}

async function evaluate<T>(page: Session, expression: string): Promise<T> {
  try {
    // never as if somebody had clicked: a page that was touched may ask whether it shall be left, and nobody would answer
    const asked = page.send('Runtime.evaluate', { expression, awaitPromise: true, returnByValue: true });
    const { result, exceptionDetails } = await asked;
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
    return result.value;
  } catch (error) {
    // the window begins with an empty page, and that one has gone
    if (error instanceof EngineError && /navigated|context/.test(error.message)) return evaluate(page, expression);
    throw error;
  }
}
