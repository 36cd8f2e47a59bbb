import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { type Endpoints, ORIGIN } from '../../lib/config/endpoints.ts';
import type { RelayHostState } from '../../lib/desktop-bridge.ts';
import { noRelayHosting, type RelayHosting } from './call-relay/relay-hosting.ts';
import { withoutLinks } from './open-link.ts';
import { createFakeShell, type FakeShell } from './shell/fake-shell.ts';
import { startDesktop } from './start-desktop.ts';

const HOME = `${ORIGIN}/j/`;
const PAGE = { mainWindow: true, mainFrame: true, url: HOME };

let profile: string;
let shell: FakeShell;

beforeEach(async () => {
  profile = await mkdtemp(join(tmpdir(), 'quendle-'));
  shell = createFakeShell();
});
afterEach(() => rm(profile, { recursive: true, maxRetries: 5 }));

/** What the program was built with. */
const OWN = { host: 'chat.example.org', reports: 'https://help.example.org/report' };
const OWN_FILE = new TextEncoder().encode(JSON.stringify(OWN));

const start = (args: readonly string[] = [], hosting?: RelayHosting, endpoints?: Endpoints) =>
  startDesktop({
    shell,
    version: '1.2.3',
    files: { read: async (name) => (name === 'web/endpoints.json' ? OWN_FILE : new Uint8Array()) },
    folder: '/nowhere',
    profile,
    args,
    failed(error) {
      throw error;
    },
    endpoints,
    ...(hosting && { hosting: () => hosting }),
  });

const says = (channel: string, ...args: readonly unknown[]) => shell.rules?.call(channel, args, PAGE);
const loads = () => shell.log.filter((line) => line.startsWith('load '));

/** A call relay that records what is asked of it. */
function relay(stops = true) {
  const asked: string[] = [];
  let blocked = false;
  const state = (): RelayHostState => ({ ...noRelayHosting.state(), available: true, wanted: true, blocked });
  const hosting: RelayHosting = {
    ...noRelayHosting,
    state,
    async stop(options) {
      asked.push(options?.block ? 'hold' : 'stop');
      blocked = options?.block === true;
      return stops;
    },
    async resume(options) {
      asked.push(options?.restart ? 'restart' : 'let go');
      blocked = false;
      return true;
    },
  };
  return { hosting, asked };
}

test('links wait until the page listens, also for the next page, and no address ever holds one', async () => {
  const told = () => shell.log.filter((line) => /open-room|pair-wirrel/.test(line));
  const shown = (times: number) => expect.poll(() => shell.log.filter((line) => line === 'show')).toHaveLength(times);
  await start(['--some-switch', 'quendle://join?x=1#abc']);
  expect(told()).toEqual([]);
  await says('desktop:open-room-ready');
  shell.secondLaunch(['quendle://c/abc-def-gh']);
  await shown(1);
  expect(told()).toEqual([
    `send desktop:open-room ["${HOME}?x=1#abc"]`,
    `send desktop:open-room ["${HOME}?c=ABCDEFGH"]`,
  ]);

  shell.log.length = 0;
  shell.happens('document');
  for (const link of ['#old', '#new', '#wirrel=old', '#wirrel=new']) shell.secondLaunch([`quendle://join${link}`]);
  await shown(4);
  expect(told()).toEqual([]);
  for (const channel of ['open-room-ready', 'pairing-ready', 'pairing-ready']) await says(`desktop:${channel}`);
  expect(told()).toEqual([`send desktop:open-room ["${HOME}#new"]`, 'send desktop:pair-wirrel ["#wirrel=new"]']);
  expect(shell.window?.url()).toBe(HOME);
});

test('a link ends no call, wherever it was pressed, and only one that leads elsewhere asks', async () => {
  await start();
  await says('desktop:call-state', true);
  await says('desktop:open-room-ready');
  const told = () => shell.log.filter((line) => line.includes('open-room'));
  shell.secondLaunch(['quendle://join#outside']);
  await expect.poll(told).toEqual([`send desktop:open-room ["${HOME}#outside"]`]);
  for (const [link, place] of [
    [`${HOME}#message`, '#message'],
    ['https://quendle.invalid/j/plosket/#board', 'plosket/#board'],
    ['https://chat.example.org/j/#of-the-host', '#of-the-host'],
  ]) {
    shell.rules?.outside(String(link));
    await expect.poll(told).toContain(`send desktop:open-room ["${HOME}${place}"]`);
  }
  expect(shell.asked).toEqual([]);
  shell.rules?.outside('https://news.example/j/#other');
  expect(shell.asked.map(({ message }) => message)).toEqual(['Open this link in your browser?']);
});

test('the menu offers to report abuse at the publisher’s address, and not while the program runs with servers of this computer', async () => {
  const item = () => shell.menu?.at(-1)?.submenu?.find(({ label }) => label === 'Report abuse');
  await start();
  item()?.click?.();
  expect(shell.asked).toMatchObject([{ message: 'Open this link in your browser?', detail: OWN.reports }]);
  shell = createFakeShell();
  await start([], undefined, { relays: ['wss://127.0.0.1:4869/'], fileServers: ['https://127.0.0.1:4870'] });
  expect([shell.menu?.at(-1)?.label, item()]).toEqual(['Help', undefined]);
});

test('during a call, the close button asks first, and staying leaves call and relay alone', async () => {
  const { hosting, asked } = relay();
  await start([], hosting);
  await says('desktop:call-state', true);
  await shell.pressClose();
  expect(shell.asked.map(({ message }) => message)).toEqual(['Leave the call and close Quendle?']);
  expect(loads()).toHaveLength(1);
  expect(asked).toEqual([]);
  expect(shell.log).not.toContain('may sleep');
});

test('quitting in a call asks once, stops the relay after that, and unsent work brings the relay back', async () => {
  const { hosting, asked } = relay();
  await start([], hosting);
  await says('desktop:call-state', true);
  shell.answers.push(1);
  shell.quit();
  await expect.poll(() => shell.log).toContain('quit');
  expect(asked).toEqual(['hold']);
  // The window closes now: nothing is asked again, but its page objects, and the person stays.
  expect(await shell.rules?.close()).toBe(true);
  expect(shell.asked).toHaveLength(1);
  expect(await shell.rules?.unload()).toBe(false);
  expect(asked.at(-1)).toBe('restart');
  // The person's answer held for that one time.
  await shell.pressClose();
  expect(shell.asked).toHaveLength(3);
});

test('the program ends with its window although a question over it has no answer yet', async () => {
  await start();
  const { window } = shell;
  if (!window) throw new Error('There is no window');
  // a page that hangs shows no question, and each is answered when the window closes
  window.ask = () => new Promise((resolve) => void window.on('closed', () => resolve(0)));
  await says('desktop:call-state', true);
  void shell.pressClose();
  shell.happens('closed');
  await expect.poll(() => shell.log).toContain('quit');
});

test('a relay that does not stop keeps the program open and says why', async () => {
  const { hosting, asked } = relay(false);
  await start([], hosting);
  await shell.pressClose();
  expect(shell.asked.map(({ message }) => message)).toEqual(['The call relay has not stopped']);
  expect(asked).toEqual(['hold', 'restart']);
  expect(shell.log).not.toContain('closed');
});

test('the relay sleeps with the computer', async () => {
  const { hosting, asked } = relay();
  await start([], hosting);
  await shell.sleep();
  shell.wake();
  expect(asked).toEqual(['hold', 'restart']);
});

test('a new document in the window ends the call of the old one', async () => {
  await start();
  await says('desktop:call-state', true);
  shell.happens('document');
  expect(shell.log).toContain('may sleep');
  await shell.pressClose();
  expect(shell.asked).toEqual([]);
  expect(shell.log).toContain('closed');
  expect(shell.log).toContain('badge 0');
});

test('a restart keeps the switches, and not the link that opened the program once', () => {
  expect(withoutLinks(['--user-data-dir=/a', 'quendle://join?x=1#abc', 'quendle://c/abc-def-gh'], null)).toEqual([
    '--user-data-dir=/a',
  ]);
});
