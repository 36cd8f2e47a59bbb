import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync } from 'node:fs';
import { mkdir, readFile, readlink, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { PassThrough, Writable } from 'node:stream';
import { setTimeout as pause } from 'node:timers/promises';
import { WebSocket } from 'ws';
import { Connection } from '../desktop/src/shell/chromium/connection.ts';
import { findBrowser } from '../desktop/src/shell/find-browser.mjs';
import { BUILT_IN_ENDPOINTS, ORIGIN } from '../lib/config/endpoints.ts';
import { evaluate } from './evaluate.ts';
import { findsHere } from './names-here.ts';
import { personAt } from './person.ts';
import { pressKey } from './program.ts';
import { certificate, publicKeyHash } from './tls.ts';

const PORT_FILE = 'engine/DevToolsActivePort';
const LOOK_MS = 50;

/**
 * A home for somebody who starts an installed copy, and the environment for it. Such a copy takes no orders: so its engine
 * gets a second way in, and finds a local relay under the names of the built-in ones.
 */
export async function makeHome(home: string, relay: string) {
  const profile = join(home, '.config', 'Quendle');
  const engine = join(home, 'engine');
  const { host } = new URL(relay);
  const flags = [
    '--remote-debugging-port=0',
    `--ignore-certificate-errors-spki-list=${publicKeyHash(certificate().cert)}`,
    ...findsHere(new Map(BUILT_IN_ENDPOINTS.relays.map((url) => [new URL(url).hostname, host]))),
  ];
  const quoted = flags.map((flag) => `'${flag}'`).join(' ');
  await mkdir(profile, { recursive: true });
  await writeFile(engine, `#!/bin/sh\nexec "${findBrowser()}" "$@" ${quoted}\n`, { mode: 0o755 });
  const env = { CHROMIUM: engine, HOME: home, XDG_CONFIG_HOME: join(home, '.config'), XDG_DATA_HOME: '' };
  return { profile, env };
}

/** Starts an installed copy as the system does, and resolves once its window is open. */
export async function startInstalled(executable: string, env: NodeJS.ProcessEnv) {
  const program = spawn(executable, { stdio: ['ignore', 'ignore', 'pipe', 'ipc'], env: { ...process.env, ...env } });
  let log = '';
  program.stderr?.on('data', (text) => {
    log += text;
  });
  const ended = once(program, 'exit');
  const failed = ended.then(() => Promise.reject(new Error(`It ended before it was open. ${log}`)));
  failed.catch(() => {}); // it is open by then
  await Promise.race([once(program, 'message'), failed]);
  return { ended };
}

/** The address of the small window that asks about a page that hangs. */
const SMALL = `${ORIGIN}/`;

/** The person at the window that opens on a profile, whichever process it belongs to. */
export const personAtWindow = (profile: string) => personAtPage(profile, (url) => url.startsWith(`${SMALL}j/`));
export const personAtSmallWindow = (profile: string) => personAtPage(profile, (url) => url === SMALL);

async function personAtPage(profile: string, isMeant: (url: string) => boolean) {
  const page = await connect(profile, isMeant);
  const own = {
    evaluate: <T>(expression: string) => evaluate<T>(page, expression),
    press: (key: string, modifiers = 0) => pressKey(page, key, modifiers),
    shell: { page: () => page },
  };
  while (!(await own.evaluate('document.body !== null'))) await pause(LOOK_MS);
  return { ...own, ...personAt(own) };
}

async function connect(profile: string, isMeant: (url: string) => boolean) {
  let address: string | undefined;
  while (!address) {
    await pause(LOOK_MS);
    const [port] = (await readFile(join(profile, PORT_FILE), 'utf8').catch(() => '')).split('\n');
    const pages = port ? await fetch(`http://127.0.0.1:${port}/json/list`).then((reply) => reply.json()) : [];
    address = pages.find(({ url }: { url: string }) => isMeant(url))?.webSocketDebuggerUrl;
  }
  const socket = new WebSocket(address);
  await once(socket, 'open');
  const fromEngine = new PassThrough();
  socket.on('message', (message) => fromEngine.write(`${message}\0`));
  socket.on('close', () => fromEngine.end());
  const toEngine = new Writable({
    write(message, _encoding, done) {
      socket.send(String(message).slice(0, -1), done);
    },
  });
  return new Connection(toEngine, fromEngine).browser;
}

/** So that the next window can be told from this one. */
export const forgetWindow = (profile: string) => rm(join(profile, PORT_FILE), { force: true });

/** The executable that a profile's window belongs to. */
export const executableAt = async (profile: string) => readlink(`/proc/${(await processesAt(profile)).program}/exe`);

/** Ends the program, and waits until its engine has written everything. */
export async function endProgram(profile: string): Promise<void> {
  const { program, engine } = await processesAt(profile);
  process.kill(program);
  while (existsSync(`/proc/${engine}`)) await pause(LOOK_MS);
}

async function processesAt(profile: string) {
  const engine = Number(/\d+$/.exec(await readlink(join(profile, 'engine/SingletonLock')))?.[0]);
  const program = Number(/\) \S (\d+)/.exec(await readFile(`/proc/${engine}/stat`, 'utf8'))?.[1]);
  return { engine, program };
}
