import { execFileSync } from 'node:child_process';
import { createHash, sign } from 'node:crypto';
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { createFakeClock, type FakeClock } from '../../../testing/fake-clock.ts';
import { TEST_KEYS, testKey } from '../../../testing/release.ts';
import { createArchiveUpdater } from './archive-updater.ts';
import { startTidied } from './tidied-fixture.ts';
import { signedMessage } from './update-manifest.ts';
import type { Updater } from './updater.ts';

const ORIGIN = 'https://updates.example';
const MANIFEST = `${ORIGIN}/downloads/release.json`;
/**
 * The fake server looks addresses up as exact strings, so this has to give the same address that
 * the updater builds from origin, version and file name. Any difference ends in a 404.
 */
const archiveAt = (version: string) => `${ORIGIN}/apk/desktop/${version}/Quendle-${version}-linux-x64.tar.gz`;
const FAILED = 'Could not check for updates. Quendle will try again.';
const UNVERIFIED = 'An update was offered that Quendle could not verify, so it was not installed.';

let top: string;
let installed: string;
let clock: FakeClock;
/** The server's answers by address. It does not answer at any other one. */
let site: Map<string, () => BodyInit | undefined>;
beforeEach(() => {
  top = mkdtempSync(join(tmpdir(), 'quendle-updater-'));
  installed = join(top, 'Quendle');
  // Starts at the real time, because the folders on disk carry real timestamps and the updater
  // compares them with this clock.
  clock = createFakeClock(Date.now());
  site = new Map();
  mkdirSync(join(installed, 'resources'), { recursive: true });
  setVersion(installed, '0.1.207');
});
afterEach(() => rmSync(top, { recursive: true, maxRetries: 5 }));

const setVersion = (folder: string, version: string) =>
  writeFileSync(join(folder, 'resources/app.json'), JSON.stringify({ version }));

/**
 * Packs the named files into a tar.gz and gives its bytes. The content is the same JSON in each
 * file, even in the program itself, which is enough because nothing here runs it.
 */
function archiveOf(...names: string[]): Buffer {
  const folder = mkdtempSync(join(top, 'archive-'));
  for (const name of names) {
    // The parent of the file: for `Quendle-linux-x64/quendle` this makes `Quendle-linux-x64`.
    mkdirSync(join(folder, name, '..'), { recursive: true });
    writeFileSync(join(folder, name), JSON.stringify({ version: '0.1.208' }));
  }
  // The folder is listed before tar starts, so the archive that tar writes into the same folder is
  // not among its own entries.
  execFileSync('tar', ['-czf', join(folder, 'it.tar.gz'), '-C', folder, ...readdirSync(folder)]);
  const archive = readFileSync(join(folder, 'it.tar.gz'));
  rmSync(folder, { recursive: true, maxRetries: 5 });
  return archive;
}
const WHOLE = ['Quendle-linux-x64/quendle', 'Quendle-linux-x64/resources/app.json'];

/** Offers an archive, signed with the release key or the one of another seed. */
function offer(archive: Buffer, { version = '0.1.208', seed = 1, served = archive } = {}): void {
  const filename = `Quendle-${version}-linux-x64.tar.gz`;
  // Length and digest describe `archive`, while the server hands out `served`. A test that passes
  // a different `served` gets a validly signed manifest whose download does not match.
  const sha256 = createHash('sha256').update(archive).digest('hex');
  const manifest = Buffer.from(
    JSON.stringify({ version, files: [{ filename, version, sha256, bytes: archive.length }] }),
  );
  // The signed message is made from the manifest's path as well as its bytes. With null as the
  // algorithm, the type of the key decides how it is signed.
  const signature = sign(null, signedMessage('downloads/release.json', manifest), testKey(seed)).toString('base64');
  site.set(MANIFEST, () => new Uint8Array(manifest));
  site.set(`${MANIFEST}.sig`, () => `${signature}\n`);
  site.set(archiveAt(version), () => new Uint8Array(served));
}

async function start() {
  const restarts: unknown[] = [];
  const person = { stays: false };
  const updater = createArchiveUpdater({
    clock,
    // Answers in three ways: 404 for an address that is not in `site`, the body if there is one,
    // and silence if the entry gives undefined.
    async fetch(address, { signal } = {}) {
      const answer = site.get(String(address));
      if (!answer) return new Response(null, { status: 404 });
      const body = answer();
      if (body !== undefined) return new Response(body);
      // A silent request ends only through the abort signal, which the download code fires after a
      // minute without data on the fake clock.
      return new Promise((_, reject) => signal?.addEventListener('abort', () => reject(signal.reason)));
    },
    currentVersion: '0.1.207',
    platform: 'linux',
    arch: 'x64',
    installed,
    updatesFolder: join(top, 'updates'),
    origin: ORIGIN,
    keys: TEST_KEYS,
    notify() {},
    log() {},
    async relaunch(next) {
      // Keeps what `next` gives: the path of the program to start, or undefined when the installed
      // folder already has the version. While the person stays, `next` is not called at all.
      if (!person.stays) restarts.push(await next?.());
      return !person.stays;
    },
  });
  await startTidied(updater, installed);
  return { updater, restarts, person };
}

/**
 * The dot leaves out the installed folder `Quendle` itself, so that just the unpacked copies are
 * counted.
 */
const beside = () => readdirSync(top).filter((name) => name.startsWith('Quendle.'));
const settled = async (updater: Updater) => {
  // Polls in real time, because unpacking and hashing are real work that the fake clock does not
  // drive.
  await expect.poll(() => updater.state().phase).not.toMatch(/checking|downloading/);
  return updater.state();
};

test('an update is unpacked beside the program, and runs when the person restarts', async () => {
  offer(archiveOf(...WHOLE));
  const { updater, restarts, person } = await start();
  // Nothing has been found yet, so there is nothing to restart into.
  expect(await updater.install()).toBe(false);
  // The first check comes about 30 seconds after the start: at 29 seconds the state is still idle,
  // at 31 the check has begun.
  await clock.pass(29_000);
  expect(updater.state()).toEqual({ phase: 'idle' });
  await clock.pass(2000);
  expect(await settled(updater)).toEqual({ phase: 'ready', version: '0.1.208' });
  const [copy = ''] = beside();
  expect(copy).toMatch(/^Quendle\.update-0\.1\.208\.\w+$/);

  person.stays = true;
  // A refused restart must not use the update up: it stays ready and the next try succeeds.
  expect(await updater.install()).toBe(false);
  expect(updater.state().phase).toBe('ready');
  person.stays = false;
  expect(await updater.install()).toBe(true);
  expect(restarts).toEqual([join(top, copy, 'Quendle-linux-x64/quendle')]);

  // another profile was quicker
  setVersion(installed, '0.1.208');
  rmSync(join(top, copy), { recursive: true, maxRetries: 5 });
  expect(await updater.install()).toBe(true);
  // The restart took place, but without a program path: the installed folder has the version
  // already, so an ordinary restart is enough.
  expect(restarts[1]).toBeUndefined();
  // the unpacked copy is gone and was not installed, so it is fetched anew
  setVersion(installed, '0.1.207');
  expect(await updater.install()).toBe(false);
  // The new check is due at once, so passing no time is enough to set it off.
  await clock.pass(0);
  expect(await settled(updater)).toEqual({ phase: 'ready', version: '0.1.208' });
});

test('a restart leads into the version that is offered by then', async () => {
  offer(archiveOf(...WHOLE));
  const { updater, restarts } = await start();
  await clock.pass(30_000);
  await settled(updater);
  const [first] = beside();
  const ready = (version: string) => ({ phase: 'ready', version });

  // the server offers nothing new, and then does not answer
  await clock.pass(3_600_000);
  site.set(MANIFEST, () => 'text');
  // The text does not fit the signature, so the updater waits 60 seconds and fetches both files
  // again before it gives up. The extra minute covers that second try, and the copy that was ready
  // has to survive it.
  await clock.pass(3_600_000 + 60_000);
  expect([updater.state(), beside()]).toEqual([ready('0.1.208'), [first]]);

  offer(archiveOf(...WHOLE), { version: '0.1.209' });
  await clock.pass(3_600_000);
  await expect.poll(updater.state).toEqual(ready('0.1.209'));
  // The copy of 0.1.208 has to go once 0.1.209 is ready, or copies would pile up beside the
  // program.
  await expect.poll(beside).toHaveLength(1);
  expect(await updater.install()).toBe(true);
  expect(restarts).toEqual([join(top, beside()[0] as string, 'Quendle-linux-x64/quendle')]);

  // the release is withdrawn, without another in its place
  offer(archiveOf(...WHOLE), { version: '0.1.207' });
  await clock.pass(3_600_000);
  await expect.poll(updater.state).toEqual({ phase: 'idle' });
  expect(await updater.install()).toBe(false);
  await expect.poll(beside).toEqual([]);
});

test('what was fetched is ready at the next start without another download, if it is still what was signed', async () => {
  const archive = archiveOf(...WHOLE);
  offer(archive);
  const kept = join(top, 'updates/Quendle-0.1.208-linux-x64.tar.gz');
  // A new updater on the same folders, as after closing and opening the program.
  const startAgain = async () => {
    const { updater } = await start();
    await clock.pass(30_000);
    return settled(updater);
  };
  const ready = { phase: 'ready', version: '0.1.208' };
  expect(await startAgain()).toEqual(ready);
  // From here the archive's address answers 404, so the update can be ready only if the file in
  // the updates folder is used.
  site.delete(archiveAt('0.1.208'));
  expect(await startAgain()).toEqual(ready);
  writeFileSync(kept, 'something else');
  // The changed file no longer has the signed digest, so it is downloaded again, which fails with
  // the 404. That is a failed check and not a forgery, hence this message.
  expect(await startAgain()).toEqual({ phase: 'error', message: FAILED });
  offer(archive);
  expect(await startAgain()).toEqual(ready);
  offer(archive, { version: '0.1.207' }); // withdrawn
  expect(await startAgain()).toEqual({ phase: 'idle' });
  // With no update on offer, there is no file name to keep, and the archive of 0.1.208 is removed.
  expect(readdirSync(join(top, 'updates'))).toEqual([]);
});

const whole = () => archiveOf(...WHOLE);
/**
 * Each case holds a function, because the table is built before `beforeEach` has made the folder
 * in which archives are packed. The endless manifest has 65,537 bytes, one more than is accepted.
 */
const cases: [string, () => void, { phase: string; message?: string; unverified?: true }][] = [
  ['an old manifest', () => offer(whole(), { version: '0.1.206' }), { phase: 'idle' }],
  ['no manifest', () => {}, { phase: 'error', message: FAILED }],
  ['a foreign signature', () => offer(whole(), { seed: 3 }), { phase: 'error', message: UNVERIFIED, unverified: true }],
  [
    'a wrong byte',
    () => {
      const archive = whole();
      const served = Buffer.from(archive);
      // Flips the lowest bit of one byte. The length stays right, so only the digest can tell the
      // difference.
      served[100] = (served[100] as number) ^ 1;
      offer(archive, { served });
    },
    { phase: 'error', message: UNVERIFIED, unverified: true },
  ],
  [
    'one byte more',
    () => {
      const archive = whole();
      offer(archive, { served: Buffer.concat([archive, Buffer.of(0)]) });
    },
    { phase: 'error', message: UNVERIFIED, unverified: true },
  ],
  ['an archive of something else', () => offer(archiveOf('other/quendle')), { phase: 'error', message: FAILED }],
  ['two folders', () => offer(archiveOf(...WHOLE, 'more/x')), { phase: 'error', message: FAILED }],
  ['no archive', () => offer(Buffer.from('text')), { phase: 'error', message: FAILED }],
  [
    'a manifest without end',
    () => site.set(MANIFEST, () => Buffer.alloc(65_537)).set(`${MANIFEST}.sig`, () => ''),
    { phase: 'error', message: FAILED },
  ],
  [
    'silence',
    () => site.set(MANIFEST, () => undefined).set(`${MANIFEST}.sig`, () => undefined),
    { phase: 'error', message: FAILED },
  ],
];

test.each(cases)('%s changes nothing, and the next check finds a good release', async (_, offered, state) => {
  offered();
  const { updater } = await start();
  await clock.pass(30_000);
  // A signature that does not fit is fetched again after 60 seconds, and a silent server is given
  // up after 60 seconds. Two steps of 61 seconds leave room for either.
  await clock.pass(61_000);
  await clock.pass(61_000);
  expect(await settled(updater)).toEqual(state);
  expect(beside()).toEqual([]);
  // The updates folder is made when an archive is about to be fetched, so cases that fail at the
  // manifest may have none.
  expect(readdirSync(top).includes('updates') ? readdirSync(join(top, 'updates')) : []).toEqual([]);
  offer(whole());
  await clock.pass(3_600_000);
  expect(await settled(updater)).toEqual({ phase: 'ready', version: '0.1.208' });
});

test('a check while a release is being uploaded reports no forgery', async () => {
  offer(whole());
  const signature = site.get(`${MANIFEST}.sig`);
  site.set(`${MANIFEST}.sig`, () => 'the one before');
  const { updater } = await start();
  await clock.pass(30_000);
  // The right signature arrives within the minute between the two tries, so the second one
  // verifies and no error is shown.
  site.set(`${MANIFEST}.sig`, signature as () => BodyInit);
  await clock.pass(60_000);
  expect(await settled(updater)).toEqual({ phase: 'ready', version: '0.1.208' });
});

test('copies that no program has installed go after a day, and no others', async () => {
  const names = [
    'Quendle.update-0.1.206.ab',
    'Quendle.update-0.1.208.cd',
    'Quendle.update-latest',
    'Other.update-0.1.206.ef',
  ];
  // `utimesSync` takes seconds. 25 hours is just past the day after which a copy may go.
  const yesterday = Date.now() / 1000 - 25 * 3600;
  for (const name of names) {
    mkdirSync(join(top, name));
    // The copy ending in `cd` keeps its fresh timestamp and stays for that reason.
    // `Quendle.update-latest` is old as well, but stays because its name has no version in it.
    if (!name.includes('cd')) utimesSync(join(top, name), yesterday, yesterday);
  }
  await start();
  await expect.poll(beside).toEqual(['Quendle.update-0.1.208.cd', 'Quendle.update-latest']);
  expect(readdirSync(top)).toContain('Other.update-0.1.206.ef');
});
