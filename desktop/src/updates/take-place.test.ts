/*
 * Checks what `takePlace` leaves in the installed folder when an update is cut short, when two run
 * at once, and when folders that are no rest of an update lie beside it. The files are real, but
 * `rename` can be made to fail after a number of moves and `lstat` can report another owner. Each
 * test begins with 0.1.207 installed and 0.1.208 unpacked beside it. Every file carries its
 * version, so `versions()` shows a mixture of two at once.
 */
import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import type * as files from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { findInstalledCopy } from '../installed-copy.ts';
import { takePlace } from './take-place.ts';

/** How many files can still be moved before the power fails. */
let movesLeft = Number.POSITIVE_INFINITY;
/** Folders that another user has made. */
const foreign = new Set<unknown>();
vi.mock('node:fs/promises', async (original) => {
  const real = await original<typeof files>();
  const rename: typeof files.rename = async (from, to) => {
    // With 1 left, the first rename passes and takes the count to 0; the second and all later ones
    // fail until it is set again. The tests' own `renameSync` does not count.
    if (movesLeft-- <= 0) throw new Error('power cut');
    await real.rename(from, to);
  };
  const lstat = async (path: string) => {
    const found = await real.lstat(path);
    // A uid one higher than the real one matches neither this process nor the owner of the
    // installed folder, the two that a folder's owner is compared with.
    return foreign.has(path) ? Object.assign(found, { uid: found.uid + 1 }) : found;
  };
  return { ...real, rename, lstat };
});

let top: string;
let installed: string;
let update: string;
beforeEach(() => {
  top = mkdtempSync(join(tmpdir(), 'quendle-place-'));
  installed = join(top, 'Quendle');
  update = join(top, 'Quendle.update-0.1.208.ab12', 'Quendle-linux-x64');
  fill(installed, '0.1.207');
  fill(update, '0.1.208');
});
afterEach(() => {
  movesLeft = Number.POSITIVE_INFINITY;
  foreign.clear();
  rmSync(top, { recursive: true, maxRetries: 5 });
});

function fill(folder: string, version: string): void {
  const content = {
    quendle: version,
    'resources/app.json': JSON.stringify({ version }),
    'resources/helper/node': version,
  };
  for (const [name, text] of Object.entries(content)) {
    mkdirSync(dirname(join(folder, name)), { recursive: true });
    writeFileSync(join(folder, name), text);
  }
}

const read = (name: string) => readFileSync(join(installed, name), 'utf8');
const versions = () => [read('quendle'), JSON.parse(read('resources/app.json')).version, read('resources/helper/node')];
/**
 * Plays a start of the program in `folder`. The version comes from the installed executable, which
 * may already be the new one while the other files are old.
 */
const start = async (folder: string) => takePlace(await findInstalledCopy(join(folder, 'quendle')), read('quendle'));

test('wherever an update is cut short, the installed program is whole, and its next start finishes the update', async () => {
  // Three files take three moves, so cuts after 0, 1 and 2 cover each point between them. After 0
  // nothing has changed and 0.1.207 stays; from 1 on the new executable is in place, and its start
  // brings the rest.
  for (let moves = 0; moves < 3; moves++) {
    movesLeft = moves;
    await expect(takePlace(await findInstalledCopy(join(update, 'quendle')), '0.1.208')).rejects.toThrow('power cut');
    movesLeft = Number.POSITIVE_INFINITY;
    await start(installed);
    const now = moves === 0 ? '0.1.207' : '0.1.208';
    expect(versions()).toEqual([now, now, now]);
    if (moves > 0) expect(readdirSync(top)).toEqual(['Quendle']);
    fill(installed, '0.1.207');
    fill(update, '0.1.208');
  }
});

test('two profiles that restart at once leave the newer version there, and nothing beside it', async () => {
  const newer = join(top, 'Quendle.update-0.1.209.cd34', 'Quendle-linux-x64');
  fill(newer, '0.1.209');
  const copies = await Promise.all([newer, update].map((folder) => findInstalledCopy(join(folder, 'quendle'))));
  // Both run from their unpacked folders, yet the program path they get is the installed one.
  expect(copies.map(({ program }) => program)).toEqual([join(installed, 'quendle'), join(installed, 'quendle')]);
  await Promise.all(copies.map((copy, index) => takePlace(copy, index === 0 ? '0.1.209' : '0.1.208')));
  expect(versions()).toEqual(['0.1.209', '0.1.209', '0.1.209']);
  expect(readdirSync(top)).toEqual(['Quendle']);
});

/** Leaves the new executable in the installed folder, and everything else where it was unpacked. */
async function cutShort(folder = update, version = '0.1.208', moves = 1): Promise<void> {
  movesLeft = moves;
  await expect(takePlace(await findInstalledCopy(join(folder, 'quendle')), version)).rejects.toThrow('power cut');
  movesLeft = Number.POSITIVE_INFINITY;
}

test('a folder that another user has put beside the program is not taken for the rest of an update', async () => {
  await cutShort();
  const rest = join(top, 'Quendle.update-0.1.208.ab12');
  const elsewhere = join(top, 'elsewhere');
  const another = join(top, 'Quendle.update-0.1.208.aa00');
  renameSync(rest, elsewhere);
  // The rest keeps its name but is now reached by a link, and `lstat` does not report a link as a
  // folder.
  symlinkSync(elsewhere, rest);
  fill(join(another, 'Quendle-linux-x64'), 'theirs');
  // Without its executable, this folder has the files that the rest of an update would have; only
  // its owner tells it apart.
  rmSync(join(another, 'Quendle-linux-x64/quendle'));
  foreign.add(another);
  await start(installed);
  expect(versions()).toEqual(['0.1.208', '0.1.207', '0.1.207']);

  rmSync(rest);
  renameSync(elsewhere, rest);
  await start(installed);
  expect(versions()).toEqual(['0.1.208', '0.1.208', '0.1.208']);
  expect(readdirSync(top)).toEqual(['Quendle', 'Quendle.update-0.1.208.aa00']);
});

test('an update that another profile was still unpacking is not taken for the rest of one', async () => {
  await cutShort();
  const half = join(top, 'Quendle.update-0.1.208.aa00', 'Quendle-linux-x64');
  mkdirSync(half, { recursive: true });
  // Here the executable is there and `resources/app.json` is not, the reverse of what an update
  // that was cut short leaves behind.
  writeFileSync(join(half, 'quendle'), '0.1');
  await start(installed);
  expect(versions()).toEqual(['0.1.208', '0.1.208', '0.1.208']);
});

test('two updates that were cut short, with an older version in between, are finished without a missing file', async () => {
  const [first, last] = ['aa00', 'cc00'].map((mark) =>
    join(top, `Quendle.update-0.1.209.${mark}`, 'Quendle-linux-x64'),
  );
  for (const [folder, moves] of [
    [first as string, 2],
    [last as string, 1],
  ] as const) {
    fill(folder, '0.1.209');
    await cutShort(folder, '0.1.209', moves);
    if (folder === first) await takePlace(await findInstalledCopy(join(update, 'quendle')), '0.1.208');
  }
  // By now aa00 has only `resources/app.json` left, since its other two files went in and were
  // then replaced by those of 0.1.208, while cc00 still has the helper. Finishing from aa00 alone
  // would give a program that calls itself 0.1.209 with a helper of 0.1.208.
  await start(installed);
  expect(versions()).toEqual(['0.1.209', '0.1.209', '0.1.209']);
  expect(readdirSync(top)).toEqual(['Quendle']);
});
