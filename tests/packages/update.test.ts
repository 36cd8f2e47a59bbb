/*
 * Follows an installed copy as it replaces itself with a newer version, and what happens when that
 * version is spoilt. A local server offers whatever release was last put into the site folder, and
 * its address is built into the packages, so it has to listen before they are made. Each test
 * installs 0.1.207 into a fresh home, starts one or two people from it, waits until an update is
 * ready and restarts. What counts afterwards is the version on disk, the path of the running
 * program and the person's draft.
 */
import { execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import { createReadStream, mkdtempSync, readdirSync, readFileSync } from 'node:fs';
import { mkdir, rename, rm, writeFile } from 'node:fs/promises';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, afterEach, beforeAll, expect, inject, test } from 'vitest';
import {
  endProgram,
  executableAt,
  forgetWindow,
  makeHome,
  personAtSmallWindow,
  personAtWindow,
  startInstalled,
} from '../../testing/installed-program.ts';
import { startNoticeService } from '../../testing/notice-service.ts';
import { makePackage, makeRelease, spoilPage } from '../../testing/release.ts';

const STATE = 'quendleDesktop.updateState()';
/**
 * The void keeps the evaluation from waiting for a promise whose page may be gone before it
 * settles. If the page stays, the outcome can be read from window.started.
 */
const RESTART = 'void quendleDesktop.installUpdate().then((started) => { window.started = started; })';
/** The window is quicker than the answer. */
const closedMeanwhile = () => {};

/** Versions whose page never begins, by what stands in place of its first module. */
const SPOILT = { hangs: 'for (;;);', 'stays empty': 'throw new Error("Spoilt");' };

let folder: string;
let server: Server;
let older: string;

beforeAll(async () => {
  folder = mkdtempSync(join(tmpdir(), 'quendle-update-'));
  // Files are opened at each request, so a new offer takes effect without a restart of the server.
  // A path that does not exist is answered with 404.
  server = createServer(({ url = '' }, response) => {
    const file = createReadStream(join(folder, 'site', url));
    file.once('error', () => response.writeHead(404).end());
    file.pipe(response);
  });
  await new Promise<void>((done) => void server.listen(0, '127.0.0.1', done));
  const origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  older = await makePackage('linux', '0.1.207', folder, origin);
  await makePackage('linux', '0.1.209', join(folder, 'newer'), origin);
  // This version is not offered as it is. It is the sound base from which the spoilt ones are
  // made, and its number lies between the installed version and the newer one.
  const sound = await makePackage('linux', '0.1.208', join(folder, 'sound'), origin);
  for (const [name, script] of Object.entries(SPOILT)) await spoilPage(sound, script, join(folder, name));
});

const open: string[] = [];
afterEach(async () => {
  // Taking the entries out with splice keeps the next test from ending the same programs again.
  for (const profile of open.splice(0)) await endProgram(profile);
});
afterAll(async () => {
  server.close();
  // the engine still writes for a moment once its window has gone
  await rm(folder, { recursive: true, force: true, maxRetries: 100 });
});

const offer = (packages: string) => makeRelease(join(folder, packages), join(folder, 'site'));

/** Unpacks the older version into a folder of the person's choice. */
async function install() {
  // Each call gets a home of its own, so an update in one test cannot touch the copy of another.
  // The space in the folder's new name also tests that paths are quoted.
  const home = mkdtempSync(join(folder, 'home-'));
  execFileSync('tar', ['-xzf', older, '-C', home]);
  const installed = join(home, 'My Quendle');
  await rename(join(home, 'Quendle-linux-x64'), installed);
  const program = join(installed, 'quendle');
  return {
    home,
    program,
    // Read from the disk at each call, so it tells which version is installed, even while an older
    // one is still running.
    version: () => JSON.parse(readFileSync(join(installed, 'resources/app.json'), 'utf8')).version,
    // Finds the copy and anything left next to it under a name that begins the same way.
    beside: () => readdirSync(home).filter((name) => name.startsWith('My Quendle')),
    async start(name: string) {
      const { profile, env } = await makeHome(join(home, name), inject('relay'));
      // Noted before the start, so that a program which fails to show its window is ended too.
      open.push(profile);
      const { ended } = await startInstalled(program, env);
      return { profile, ended, person: await personAtWindow(profile) };
    },
  };
}

test('two people of one copy restart into its update, each in the same room and with their draft', async () => {
  await offer('newer');
  const { home, program, version, beside, start } = await install();
  const [ann, bob] = await Promise.all([start('ann'), start('bob')]);
  for (const { person } of [ann, bob]) {
    await person.startsRoom('Somebody', 'Tea');
    await person.fills('Message', 'Who brings');
  }
  for (const { person } of [ann, bob]) {
    await expect.poll(() => person.evaluate(STATE)).toEqual({ phase: 'ready', version: '0.1.209' });
  }

  // a page may object to being closed, and then the person decides
  await ann.person.evaluate('addEventListener("beforeunload", (event) => event.preventDefault())');
  // The question is recognised by the focus, which then rests on a div and no longer in the
  // message field.
  const isAsked = () => ann.person.evaluate('document.activeElement?.localName === "div"');
  await ann.person.evaluate(RESTART);
  await expect.poll(isAsked).toBe(true);
  // Escape means staying: the restart reports false, the files are untouched, and the update
  // remains ready for another try.
  await ann.person.press('Escape');
  await expect.poll(() => ann.person.evaluate('window.started')).toBe(false);
  expect(await ann.person.evaluate(STATE)).toEqual({ phase: 'ready', version: '0.1.209' });
  expect(version()).toBe('0.1.207');

  // Ann's restart puts 0.1.209 in place while Bob still runs the older program from the same
  // folder. His own restart then has to find the new version there and leave it as it is.
  for (const { person, profile, ended } of [ann, bob]) {
    await forgetWindow(profile);
    await person.evaluate(RESTART).catch(closedMeanwhile);
    // Her page still has the listener from above, so it asks again. This time Tab and Enter choose
    // to leave, and the window may close before the key press is answered.
    if (person === ann.person) {
      await expect.poll(isAsked).toBe(true);
      await person.press('Tab');
      await person.press('Enter').catch(closedMeanwhile);
    }
    await ended;
    const next = await personAtWindow(profile);
    await next.clicks('Tea');
    await expect.poll(() => next.evaluate(`document.getElementById('chatInput')?.value`)).toBe('Who brings');
    expect(await executableAt(profile)).toBe(program);
    expect(version()).toBe('0.1.209');
  }
  // Neither the older version nor a half-unpacked one may remain beside the copy.
  expect(beside()).toEqual(['My Quendle']);
  const entry = readFileSync(join(home, 'ann/.local/share/applications/invalid.quendle.quendle.desktop'), 'utf8');
  expect(entry).toContain(`Exec="${program}" %u`);
});

test('a version that does not start replaces nothing, and the one after it is taken', async () => {
  const broken = join(folder, 'broken');
  await mkdir(join(broken, 'Quendle-linux-x64/resources'), { recursive: true });
  // Stands in for a program that ends at once with a failure. The mode makes it executable, so it
  // does start and the failure is its own exit code.
  await writeFile(join(broken, 'Quendle-linux-x64/quendle'), '#!/bin/sh\nexit 1\n', { mode: 0o755 });
  await writeFile(join(broken, 'Quendle-linux-x64/resources/app.json'), '{"version":"0.1.208"}');
  execFileSync('tar', ['-czf', 'Quendle-0.1.208-linux-x64.tar.gz', 'Quendle-linux-x64'], { cwd: broken });
  await offer('broken');
  const { program, version, start } = await install();
  const { profile, person } = await start('ann');
  // The first round restarts into 0.1.208, which fails, so 0.1.207 is still installed and opens
  // again. In the second round that window finds 0.1.209, which then takes its place.
  for (const [offered, after] of [
    ['0.1.208', '0.1.207'],
    ['0.1.209', '0.1.209'],
  ]) {
    const now = offered === '0.1.208' ? person : await personAtWindow(profile);
    await expect.poll(() => now.evaluate(STATE)).toEqual({ phase: 'ready', version: offered });
    // Offered after 0.1.208 is ready, so this restart still goes to the broken version, and the
    // next window finds the newer one.
    await offer('newer');
    await forgetWindow(profile);
    await now.evaluate(RESTART).catch(closedMeanwhile);
    await personAtWindow(profile);
    expect(await executableAt(profile)).toBe(program);
    expect(version()).toBe(after);
  }
});

test('a version whose page fails offers the restart into the next one', async () => {
  await offer('newer');
  const { version, start } = await install();
  const { profile, person } = await start('ann');
  const page = person.shell.page();
  await page.send('Page.enable', {});
  // Runs ahead of the page's own scripts in documents that load from now on, hence the reload
  // below. The files on disk stay whole, and the failure lies in this one window.
  await page.send('Page.addScriptToEvaluateOnNewDocument', { source: 'document.getElementById = null;' });
  await person.evaluate('location.reload()').catch(closedMeanwhile);
  await expect.poll(() => person.evaluate('document.body?.innerText')).toContain('Quendle could not start');
  await forgetWindow(profile);
  await person.clicks('Restart');
  const next = await personAtWindow(profile);
  await next.sees('Start a room');
  expect(version()).toBe('0.1.209');
});

test.each(Object.keys(SPOILT))(
  'a version whose page %s from its start is left for the next one, in which the person’s draft stands',
  async (name) => {
    await offer(name);
    const { version, start } = await install();
    const { profile, person } = await start('ann');
    await person.startsRoom('Ann', 'Tea');
    await person.fills('Message', 'Who brings');
    await expect.poll(() => person.evaluate(STATE)).toEqual({ phase: 'ready', version: '0.1.208' });
    // The order decides the case: the spoilt version is ready first, so the restart goes there,
    // and the newer one waits on the server for it to find.
    await offer('newer');
    await forgetWindow(profile);
    await person.evaluate(RESTART).catch(closedMeanwhile);
    const asked = await personAtSmallWindow(profile);
    // Unlike a program that exits at once, this one did start, so it has already replaced 0.1.207.
    // The way out leads forward through the small window.
    expect(version()).toBe('0.1.208');
    await forgetWindow(profile);
    await asked.clicks('Restart');
    const next = await personAtWindow(profile);
    await next.clicks('Tea');
    await expect.poll(() => next.evaluate(`document.getElementById('chatInput')?.value`)).toBe('Who brings');
    expect(version()).toBe('0.1.209');
  },
);

test('the screen says why a copy cannot open, and shows no link', async () => {
  const { home, program } = await install();
  const { address, shown } = await startNoticeService();
  // The copy is pointed at a browser path that does not exist, and its desktop messages go to a
  // service which records them.
  const env = {
    ...process.env,
    HOME: home,
    XDG_CONFIG_HOME: '',
    CHROMIUM: '/nowhere',
    DBUS_SESSION_BUS_ADDRESS: address,
  };
  const started = spawn(program, ['quendle://join#secret'], { env, stdio: 'ignore' });
  // The pair is exit code and signal: the program ended by itself with 1 and was not killed.
  expect(await once(started, 'exit')).toEqual([1, null]);
  // The comparison is exact, so a further message, or one with the link in it, would fail.
  expect(shown).toEqual([['Quendle could not open', 'Quendle needs Chromium or Chrome, which is not installed']]);
});
