import { execFile, fork } from 'node:child_process';
import { once } from 'node:events';
import { cp, mkdtemp, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { afterEach, expect, test } from 'vitest';
import { noRelayHosting, type RelayHosting } from '../desktop/src/call-relay/relay-hosting.ts';
import { encodeRoomLink } from '../lib/room/links/room-link.ts';
import { personAt } from '../testing/person.ts';
import { PROGRAM_FOLDER, startProgram } from '../testing/program.ts';

const run = promisify(execFile);
const CONTROL = 2;
const folders: string[] = [];

async function newFolder(): Promise<string> {
  const folder = await mkdtemp(join(tmpdir(), 'quendle-program-'));
  folders.push(folder);
  return folder;
}

afterEach(async () => {
  for (const folder of folders.splice(0)) await rm(folder, { recursive: true, maxRetries: 5 });
});

test('the page has its bridge, and loses it when it shows another address', async () => {
  const program = await startProgram();
  const answers = `Promise.all([
    quendleDesktop.updateState(),
    quendleDesktop.screenAccess(),
    quendleDesktop.relayState().then((view) => view && view.state.available),
  ])`;
  expect(await program.evaluate('Object.keys(quendleDesktop).length')).toBe(50);
  expect(await program.evaluate('Object.isFrozen(quendleDesktop)')).toBe(true);
  expect(await program.evaluate(answers)).toEqual([{ phase: 'disabled' }, 'granted', false]);
  await program.evaluate(`history.pushState(null, '', '/j/index.html')`);
  expect(await program.evaluate(answers)).toEqual([{ phase: 'disabled' }, 'unknown', null]);
  await program.close();
});

test('a second launch hands its link to the running program and ends', async () => {
  const link = (name: string) =>
    encodeRoomLink('quendle://join', { secret: new Uint8Array(32).fill(7), relays: [], iceUrls: [], name });
  const profile = await newFolder();
  const launch = (...args: string[]) =>
    run(process.execPath, [join(PROGRAM_FOLDER, 'desktop', 'main.js'), `--user-data-dir=${profile}`, ...args]);
  // The first one still opens its window when this link arrives.
  const [program] = await Promise.all([startProgram({ profile }), launch(link('Early room'))]);
  const person = personAt(program);
  await person.sees('Early room');
  await launch(link('Late room'));
  await person.sees('Late room');
  // the room on screen comes back when the page is loaded anew
  await program.evaluate(`document.body.textContent = ''; setTimeout(() => location.reload()), 0`);
  await expect.poll(() => program.evaluate('document.body?.textContent')).toContain('Late room');
  await launch('quendle://c/ABC-DEF-GH');
  await person.sees('Meeting codes are not available here. Ask for the room link instead.');
  await program.close();
});

test('a caller who closes the window is asked: staying changes nothing, and leaving stops the call relay and keeps the window’s place', async () => {
  const asked: string[] = [];
  const hosting: RelayHosting = {
    ...noRelayHosting,
    state: () => ({ ...noRelayHosting.state(), available: true, wanted: true, status: 'running' }),
    async stop() {
      asked.push('stop');
      return true;
    },
  };
  const profile = await newFolder();
  const program = await startProgram({ profile, hosting: () => hosting });
  // The answer to a later request shows that the message has arrived.
  await program.evaluate('quendleDesktop.setCallActive(true), quendleDesktop.screenAccess()');
  const pressClose = () => program.shell.page().send('Page.close');
  const questions = () => program.evaluate('document.activeElement !== document.body');

  await pressClose();
  await expect.poll(questions).toBe(true);
  await program.press('Escape');
  await expect.poll(questions).toBe(false);
  expect(asked).toEqual([]);

  await pressClose();
  await expect.poll(questions).toBe(true);
  await program.press('Tab');
  await program.press('Enter');
  await program.ended;
  expect(asked).toContain('stop');
  const kept = JSON.parse(await readFile(join(profile, 'window-state.json'), 'utf8'));
  expect(kept).toMatchObject({ width: 1320, height: 880, maximized: false });
});

test('an attachment of the page opens in a window of its own, which ends when the page closes it', async () => {
  const program = await startProgram();
  const titles = async () => {
    const { targetInfos } = await program.shell.page().send('Target.getTargets');
    return targetInfos.map(({ title }) => title);
  };
  const show = `(async () => {
    const bytes = new TextEncoder().encode('<svg xmlns="http://www.w3.org/2000/svg" width="40" height="30"/>');
    const about = { name: 'A leaf.svg', type: 'image/svg+xml', kind: 'image', size: bytes.length };
    window.leaf = await quendleDesktop.beginAttachment(about);
    const half = quendleDesktop.writeAttachment(leaf, bytes.slice(0, 20), false);
    return Promise.all([half, quendleDesktop.writeAttachment(leaf, bytes.slice(20), true)]);
  })()`;
  expect(await program.evaluate(show)).toEqual([true, true]);
  await expect.poll(titles).toContain('A leaf.svg');
  await program.evaluate('quendleDesktop.closeAttachment(leaf)');
  await expect.poll(titles).not.toContain('A leaf.svg');
  await program.close();
});

test('accelerators reach the page as commands', async () => {
  const program = await startProgram();
  await program.evaluate('window.commands = []; quendleDesktop.onMenuCommand((command) => commands.push(command)); 0');
  await program.press('n', CONTROL);
  await expect.poll(() => program.evaluate('commands')).toEqual(['new-room']);
  await program.close();
});

test.runIf(process.platform === 'linux')(
  'other users of the computer do not see the link that opened the program',
  async () => {
    const env = { ...process.env, QUENDLE_DESKTOP_TEST_PROFILE: await newFolder() };
    const program = fork(join(PROGRAM_FOLDER, 'desktop', 'main.js'), ['quendle://join#secret'], { env });
    await once(program, 'message');
    expect(await readFile(`/proc/${program.pid}/cmdline`, 'utf8')).toMatch(/^Quendle\0*\s*\0*$/);
    program.kill();
    await once(program, 'exit');
  },
);

test('a program without its pages says so and ends, and never repeats the link that started it', async () => {
  const folder = await newFolder();
  await cp(PROGRAM_FOLDER, folder, { recursive: true });
  await rm(join(folder, 'web', 'index.html'));
  const env = { ...process.env, QUENDLE_DESKTOP_TEST_PROFILE: join(folder, 'profile') };
  const started = run(process.execPath, [join(folder, 'desktop', 'main.js'), 'quendle://join#secret'], { env });
  const { code, stderr } = await started.then(
    () => ({ code: 0, stderr: '' }),
    (error: { code: number; stderr: string }) => error,
  );
  expect(code).toBe(1);
  expect(stderr).toContain('Desktop startup failed:');
  expect(stderr).not.toContain('secret');
});
