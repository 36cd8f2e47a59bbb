/*
 * Starts an installed Firefox on a throwaway profile and drives one tab of it. Commands go out as
 * numbered JSON over a WebSocket, whose address is read from what Firefox prints, and each answer
 * finds its waiting promise by its number. The order of the start matters: settings before the
 * process, then the socket, the session, the tab and the page. The caller has to call close, which
 * ends the process and removes the profile.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { WebSocket } from 'ws';
import { findCommand } from '../desktop/src/shell/find-browser.mjs';
import { personIn } from './person.ts';
import { asJson, fromJson, inputOver } from './webdriver-input.ts';

/**
 * Values go into user.js without quotes, so booleans and numbers work as they are, while a string
 * would have to bring its own quotes.
 */
const SETTINGS = {
  // a camera and a microphone that this computer need not have, and no question about them or the screen
  'media.navigator.streams.fake': true,
  'media.navigator.permission.disabled': true,
  'media.autoplay.default': 0,
  // calls stay within this computer
  'media.peerconnection.ice.loopback': true,
  'media.peerconnection.ice.obfuscate_host_addresses': false,
  'browser.shell.checkDefaultBrowser': false,
  'datareporting.policy.dataSubmissionEnabled': false,
  'network.captive-portal-service.enabled': false,
  'network.connectivity-service.enabled': false,
};

type Answer = { readonly id?: number; readonly result?: unknown; readonly error?: string; readonly message?: string };

/** Firefox as it is installed, with the page at this address. It is driven over WebDriver BiDi, and trusts local servers. */
export async function startFirefox(address: string) {
  const profile = await mkdtemp(join(tmpdir(), 'quendle-firefox-'));
  const settings = Object.entries(SETTINGS).map(([name, value]) => `user_pref('${name}', ${value});\n`);
  await writeFile(join(profile, 'user.js'), settings.join(''));
  const command = findCommand('firefox-esr') ?? findCommand('firefox') ?? 'firefox-esr';
  // Port 0 lets the system pick a free one, so several can run side by side. The real address is
  // known only from stderr, which is why that alone is piped.
  const program = spawn(command, ['--no-remote', '--remote-debugging-port=0', '--profile', profile], {
    stdio: ['ignore', 'ignore', 'pipe'],
    env: { ...process.env, HOME: profile, MOZ_CRASHREPORTER_DISABLE: '1' },
  });
  // Listens before anything else is awaited, so an early exit is not missed. It also rejects on an
  // 'error' event, as when the command does not exist.
  const ended = once(program, 'exit');
  const driver = new WebSocket(`${await driverOf(program.stderr, ended)}/session`);
  await once(driver, 'open');

  const waiting = new Map<number, (answer: Answer) => void>();
  driver.on('message', (data) => {
    const answer: Answer = JSON.parse(String(data));
    // Messages without an id are events, which nobody waits for here.
    if (answer.id !== undefined) waiting.get(answer.id)?.(answer);
  });
  // Without this, a command still under way when Firefox goes would wait forever.
  driver.on('close', () => {
    for (const answer of waiting.values()) answer({ error: 'Firefox has ended.' });
  });
  let asked = 0;
  async function ask<T>(method: string, params: object): Promise<T> {
    asked += 1;
    const id = asked;
    const answer = await new Promise<Answer>((resolve) => {
      // Registered before sending, so the answer cannot come before its receiver.
      waiting.set(id, resolve);
      driver.send(JSON.stringify({ id, method, params }));
    });
    waiting.delete(id);
    if (answer.error) throw new Error(`${method}: ${answer.error}: ${answer.message}`);
    return answer.result as T;
  }

  await ask('session.new', { capabilities: { alwaysMatch: { acceptInsecureCerts: true } } });
  const { context } = await ask<{ context: string }>('browsingContext.create', { type: 'tab' });
  await ask('browsingContext.navigate', { context, url: address, wait: 'complete' });

  async function evaluate<T>(expression: string): Promise<T> {
    // The result travels as JSON text: asJson wraps the expression and fromJson undoes that. A
    // promise is awaited in the page, and the script counts as an act of the user.
    const { result, exceptionDetails } = await ask<Evaluated>('script.evaluate', {
      expression: asJson(expression),
      target: { context },
      awaitPromise: true,
      userActivation: true,
    });
    // A script that throws still counts as an answered command, so ask does not notice it.
    if (exceptionDetails) throw new Error(exceptionDetails.text);
    return fromJson(result.value);
  }
  const input = inputOver((source) => ask('input.performActions', { context, actions: [source] }));
  const takePicture = async () => (await ask<{ data: string }>('browsingContext.captureScreenshot', { context })).data;
  return {
    evaluate,
    ...personIn({ evaluate, takePicture, click: input.click, press: input.press, type: input.type }),
    async close(): Promise<void> {
      // it may end before it answers
      void ask('browser.close', {}).catch(() => program.kill());
      // Waits for the process and not for the answer, because a running Firefox could still write
      // to the profile that is removed next.
      await ended;
      await rm(profile, { recursive: true, force: true, maxRetries: 5 });
    },
  };
}

type Evaluated = {
  readonly result: { readonly value?: string };
  readonly exceptionDetails?: { readonly text: string };
};

/** Where it takes orders, which it writes once it is ready. */
async function driverOf(stderr: NodeJS.ReadableStream, ended: Promise<unknown>): Promise<string> {
  // Output comes in arbitrary pieces, so the address is searched for in all the text so far.
  let log = '';
  const ready = new Promise<string>((resolve) => {
    stderr.on('data', (text) => {
      log += text;
      const [, address] = /WebDriver BiDi listening on (\S+)/.exec(log) ?? [];
      if (address) resolve(address);
    });
  });
  // Turns an exit into an error with all that was printed. Otherwise a Firefox that ends early
  // would leave the race undecided.
  const failed = ended.then(() => Promise.reject(new Error(`Firefox does not start. ${log}`)));
  failed.catch(() => {}); // it was ready by then
  return Promise.race([ready, failed]);
}
