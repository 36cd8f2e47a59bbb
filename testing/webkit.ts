/*
 * Starts WebKitWebDriver, opens one session in it and steers the page by HTTP requests. `ask`
 * carries each command, and scripts, input and pictures are built on it and handed to `personIn`.
 * The driver has to answer before a session can be made, and all later paths contain the id of
 * that session.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtemp, rm } from 'node:fs/promises';
import { createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { personIn } from './person.ts';
import { asJson, fromJson, inputOver } from './webdriver-input.ts';

const LOOK_MS = 100;

/** The engine of Safari and of all browsers on iPhones, as Debian has it, with the page at this address. It trusts local servers. */
export async function startWebKit(address: string) {
  const home = await mkdtemp(join(tmpdir(), 'quendle-webkit-'));
  const port = await freePort();
  // Being detached, the driver leads a process group of its own. `close` needs that: the negative
  // pid there kills the whole group, not just the driver.
  const program = spawn('WebKitWebDriver', [`--port=${port}`], {
    stdio: 'ignore',
    detached: true, // with all that it starts
    env: { ...process.env, HOME: home, XDG_CACHE_HOME: home, XDG_CONFIG_HOME: home, XDG_DATA_HOME: home },
  });
  // Listened for from the start, because an exit that came before `close` would otherwise be
  // waited for in vain.
  const ended = once(program, 'exit');

  async function ask<T>(method: 'GET' | 'POST' | 'DELETE', path: string, body?: object): Promise<T> {
    const answer = await fetch(`http://127.0.0.1:${port}/${path}`, {
      method,
      ...(body && { body: JSON.stringify(body) }),
    });
    // WebDriver wraps results and errors alike in `value`, so the error texts are read from the
    // same place.
    const { value } = (await answer.json()) as { value: T & { error?: string; message?: string } };
    if (!answer.ok) throw new Error(`${path}: ${value.error}: ${value.message}`);
    return value;
  }

  // Until the driver listens, the connection is refused. That becomes null and leads to another
  // look after 100 ms.
  while (!(await ask('GET', 'status').catch(() => null))) await pause(LOOK_MS);
  const capabilities = { alwaysMatch: { acceptInsecureCerts: true } };
  const { sessionId } = await ask<{ sessionId: string }>('POST', 'session', { capabilities });
  const session = `session/${sessionId}`;
  await ask('POST', `${session}/url`, { url: address });

  // The script returns a promise, and `execute/sync` waits for it. The result travels as JSON text
  // and is parsed here.
  const evaluate = async <T>(expression: string): Promise<T> =>
    fromJson(await ask('POST', `${session}/execute/sync`, { script: `return ${asJson(expression)}`, args: [] }));
  const input = inputOver((source) => ask('POST', `${session}/actions`, { actions: [source] }));
  const takePicture = () => ask<string>('GET', `${session}/screenshot`);
  return {
    evaluate,
    ...personIn({ evaluate, takePicture, click: input.click, press: input.press, type: input.type }),
    /** Of the window, in pixels. */
    resize: (width: number, height: number) => ask('POST', `${session}/window/rect`, { width, height }),
    async close(): Promise<void> {
      await ask('DELETE', session).catch(() => {});
      // a page that hangs would go on
      if (program.pid) process.kill(-program.pid, 'SIGKILL');
      // The folder is removed only after the exit, as a living driver could still write to it.
      await ended;
      await rm(home, { recursive: true, force: true, maxRetries: 5 });
    },
  };
}

/**
 * Waits for the close as well, so that the driver can take the port.
 */
async function freePort(): Promise<number> {
  const server = createServer().listen(0, '127.0.0.1');
  await once(server, 'listening');
  const { port } = server.address() as { port: number };
  server.close();
  await once(server, 'close');
  return port;
}
