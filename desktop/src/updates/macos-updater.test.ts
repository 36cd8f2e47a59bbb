/*
 * Runs the macOS updater on real folders in a temporary directory, while the network, the clock
 * and the system's commands are played. A bundle here is a folder with one file, `version`, so
 * reading that file tells which bundle stands in the installed place. The played server and
 * commands read `offer` at the time of each call, so a test can change what is offered between two
 * checks.
 */
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { createFakeClock } from '../../../testing/fake-clock.ts';
import { createDesktopUpdater, type Run, readRequirement } from './macos-updater.ts';
import { startTidied } from './tidied-fixture.ts';

const ORIGIN = 'https://updates.example';
const REQUIREMENT = 'identifier "quendle" and anchor apple generic';

/** The system's commands, played. `signed` and `version` are what they find in the bundle that was unpacked. */
async function start(change = {}) {
  const offer = { offered: '0.1.208', url: '/Quendle.zip', signed: true, version: '0.1.208', ...change };
  const top = mkdtempSync(join(tmpdir(), 'quendle-bundle-'));
  onTestFinished(() => rmSync(top, { recursive: true, maxRetries: 5 }));
  const bundle = join(top, 'Quendle.app');
  mkdirSync(bundle);
  writeFileSync(join(bundle, 'version'), '0.1.207');
  const clock = createFakeClock();
  const logged: unknown[] = [];
  const run: Run = async (command, args) => {
    if (command.endsWith('ditto')) {
      // The updater calls ditto with `-x -k archive folder`, so the fourth argument is the folder
      // to unpack into.
      mkdirSync(join(args[3] as string, 'Quendle.app'));
      writeFileSync(join(args[3] as string, 'Quendle.app/version'), offer.version);
    }
    // Passing takes both a signed offer and the exact requirement among the arguments, so an
    // updater that left out `-R=` would fail here, too.
    if (command.endsWith('codesign') && !(offer.signed && args.includes(`-R=${REQUIREMENT}`)))
      throw new Error('invalid');
    return { stdout: `${offer.version}\n` };
  };
  const updater = createDesktopUpdater({
    clock,
    currentVersion: '0.1.207',
    bundle,
    updatesFolder: join(top, 'updates'),
    requirement: REQUIREMENT,
    origin: ORIGIN,
    run,
    fetch: async (address) =>
      new Response(
        String(address).endsWith('.json') ? JSON.stringify({ version: offer.offered, url: offer.url }) : 'archive',
      ),
    notify() {},
    log: (error) => void logged.push(error),
    async relaunch(next) {
      // The bundles have changed places by the time this resolves, and there is no helper to
      // start.
      expect(await next?.()).toBeUndefined();
      return true;
    },
  });
  await startTidied(updater, bundle);
  return { updater, clock, top, offer, logged, installed: () => readFileSync(join(bundle, 'version'), 'utf8') };
}

test('a bundle that its maker signed takes the installed place when the person restarts', async () => {
  const { updater, clock, installed, top, offer, logged } = await start();
  // The first check comes 30 seconds after the start, the later ones every 600 seconds.
  await clock.pass(30_000);
  await expect.poll(updater.state).toEqual({ phase: 'ready', version: '0.1.208' });
  expect(installed()).toBe('0.1.207');
  // the version after that has no valid signature
  Object.assign(offer, { offered: '0.1.209', version: '0.1.209', signed: false });
  await clock.pass(600_000);
  await expect.poll(() => logged).toEqual([new Error('the update did not pass validation')]);
  // The rejected 0.1.209 is logged, but the update that is ready keeps its place in the state.
  expect(updater.state()).toEqual({ phase: 'ready', version: '0.1.208' });
  expect(await updater.install()).toBe(true);
  expect(installed()).toBe('0.1.208');
  expect(existsSync(join(top, 'Quendle.app.previous'))).toBe(true);
});

test.each([
  ['a foreign signature', { signed: false }, true],
  ['an old version under a new name', { version: '0.1.206' }, true],
  ['an address elsewhere', { url: 'https://updates.example.org/Quendle.zip' }, undefined],
])('%s changes nothing', async (_, offer, unverified) => {
  const { updater, clock, top } = await start(offer);
  await clock.pass(30_000);
  await expect.poll(() => updater.state().phase).toBe('error');
  // An address elsewhere is refused while the feed is read, before any download, so it counts as a
  // common failure and not as an unverified update.
  expect(updater.state().unverified).toBe(unverified);
  // Neither the folder of the update nor a `.previous` bundle is left.
  expect(readdirSync(top)).toEqual(['Quendle.app']);
});

test('only a signed bundle has a requirement', async () => {
  const signed: Run = async () => ({ stdout: `Executable=/x\ndesignated => ${REQUIREMENT}\n` });
  expect(await readRequirement('/x', signed)).toBe(REQUIREMENT);
  expect(await readRequirement('/x', () => Promise.reject(new Error('not signed at all')))).toBeNull();
});
