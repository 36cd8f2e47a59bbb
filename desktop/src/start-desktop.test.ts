import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { ORIGIN } from '../../lib/config/endpoints.ts';
import type { RelayHostState } from '../../lib/desktop-bridge.ts';
import { noRelayHosting, type RelayHosting } from './call-relay/relay-hosting.ts';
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
afterEach(() => rm(profile, { recursive: true }));

const start = (args: readonly string[] = [], hosting?: RelayHosting) =>
  startDesktop({
    shell,
    version: '1.2.3',
    folder: resolve(import.meta.dirname, '../../dist'),
    profile,
    args,
    claimsLinks: false,
    failed(error) {
      throw error;
    },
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

test('the window starts at the link that started the program, and a second launch opens its link there', async () => {
  await start(['--some-switch', 'quendle://join?x=1#abc']);
  expect(loads()).toEqual([`load ${HOME}?x=1#abc`]);
  shell.secondLaunch(['quendle://c/abc-def-gh']);
  await expect.poll(loads).toContain(`load ${HOME}?c=ABCDEFGH`);
  shell.secondLaunch([]);
  await expect.poll(() => shell.log.filter((line) => line === 'show')).toHaveLength(2);
});

test('a relay pairing waits until the page listens, the newest one only, and never loads an address', async () => {
  await start();
  shell.secondLaunch(['quendle://join#wirrel=old']);
  shell.secondLaunch(['quendle://join#wirrel=new']);
  await expect.poll(() => shell.log.filter((line) => line === 'show')).toHaveLength(2);
  await says('desktop:pairing-ready');
  await says('desktop:pairing-ready');
  expect(shell.log.filter((line) => line.includes('wirrel'))).toEqual(['send desktop:pair-wirrel ["#wirrel=new"]']);
  expect(loads()).toEqual([`load ${HOME}`]);
});

test('during a call, a link and the close button ask first, and staying leaves call and relay alone', async () => {
  const { hosting, asked } = relay();
  await start([], hosting);
  await says('desktop:call-state', true);

  shell.secondLaunch(['quendle://join#abc']);
  await expect.poll(() => shell.asked.length).toBe(1);
  await shell.pressClose();
  expect(shell.asked.map(({ message }) => message)).toEqual([
    'Leave the call and open the invitation?',
    'Leave the call and close Quendle?',
  ]);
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
  expect(await shell.rules?.unload('close')).toBe(false);
  expect(asked.at(-1)).toBe('restart');
  // The answer held for that one time.
  await shell.pressClose();
  expect(shell.asked).toHaveLength(3);
});

test('unsent work: the question says what would be opened or closed', async () => {
  await start();
  await shell.rules?.unload('load');
  await shell.rules?.unload('close');
  expect(shell.asked.map(({ message, buttons }) => [message, ...buttons])).toEqual([
    ['Open the invitation with unsent work?', 'Stay', 'Open invitation'],
    ['Close with unsent work?', 'Stay', 'Close Quendle'],
  ]);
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
