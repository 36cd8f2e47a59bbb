import { execFile } from 'node:child_process';
import { createHash } from 'node:crypto';
import { access, lstat, mkdir, readdir, rename, rm, stat, utimes } from 'node:fs/promises';
import { dirname, join, relative } from 'node:path';
import { promisify } from 'node:util';
import { PROGRAM, readFolderVersion, readUnpackedPath, unpackedPath } from '../installed-copy.ts';
import { windowsProgram } from '../windows-program.ts';
import { syncFolder, syncNames } from './sync-folder.ts';
import { compareVersions } from './update-manifest.ts';

/** An update that was unpacked beside the installed folder. */
export type StagedCopy = {
  readonly version: string;
  /** The update's own folder. */
  readonly top: string;
  /** The executable or bundle that takes the installed place. The program runs from it until then. */
  readonly program: string;
};

export type CopyPlace = {
  readonly installed: string;
  /** Several programs may update one installed folder. This is part of the names that only this one uses. */
  readonly mark: string;
};

/** The last file to take the installed place: it tells that all the others are there. */
export const ABOUT = join('resources', 'app.json');

/**
 * The version in the name of a folder that is still being filled. No release has it, so no program takes the folder for an update.
 */
const NOT_WHOLE = '0.0.0';
const DAY_MS = 24 * 60 * 60 * 1000;

const run = promisify(execFile);

/** The place beside the installed folder for updates of one profile. Only one process at a time runs on a profile. */
export const placeBeside = (installed: string, updatesFolder: string): CopyPlace => ({
  installed,
  mark: createHash('sha256').update(updatesFolder).digest('hex').slice(0, 12),
});

/** Gives the new folder of an update, which has its name only once `fill` has put everything there. */
export async function addCopy(
  { installed, mark }: CopyPlace,
  version: string,
  fill: (folder: string) => Promise<unknown>,
): Promise<string> {
  const top = unpackedPath(installed, version, mark);
  // Windows moves no folder in which a scanner still reads, and no program there looks for copies by their names
  const folder = process.platform === 'win32' ? top : unpackedPath(installed, NOT_WHOLE, mark);
  for (const old of [folder, top]) await removeCopy(installed, old);
  await mkdir(folder);
  try {
    await fill(folder);
    await syncFolder(folder);
    await rename(folder, top);
  } catch (error) {
    await removeCopy(installed, folder);
    throw error;
  }
  await syncNames(dirname(top));
  return top;
}

export async function stageCopy(
  archive: string,
  { version, platform, arch }: { readonly version: string; readonly platform: string; readonly arch: string },
  place: CopyPlace,
): Promise<StagedCopy> {
  const name = `Quendle-${platform}-${arch}`;
  const top = await addCopy(place, version, async (folder) => {
    const [tar, owner] = platform === 'win32' ? [windowsProgram('tar.exe'), []] : ['tar', ['--no-same-owner']];
    await run(tar, ['-xf', archive, '-C', folder, ...owner]).catch(() => {
      throw new Error('the update archive could not be unpacked');
    });
    if (!(await isWhole(folder, name))) throw new Error('the update archive does not hold a Quendle folder');
  });
  return { version, top, program: join(top, name, PROGRAM) };
}

async function isWhole(top: string, folder: string): Promise<boolean> {
  if ((await readdir(top)).join() !== folder) return false;
  const needed = [PROGRAM, ABOUT].map((name) => isThere(join(top, folder, name)));
  return (await Promise.all(needed)).every(Boolean);
}

const isThere = (path: string) =>
  access(path).then(
    () => true,
    () => false,
  );

/** Whether a copy is still there. Other programs leave it alone for a day after this was asked. */
export async function keepCopy(installed: string, { top, program }: StagedCopy, now: number): Promise<boolean> {
  if (!(await isOwn(installed, top)) || !(await isThere(program))) return false;
  await utimes(top, now / 1000, now / 1000);
  return true;
}

/** Another user's folder stays: while it is being removed, they could put a link in it that leads elsewhere. */
export async function removeCopy(installed: string, top: string): Promise<void> {
  if (await isOwn(installed, top)) await rm(top, { recursive: true, force: true });
}

/**
 * Whether a folder is the person's own, and no link. Where other users may create folders, too, they could name one like an update,
 * or link to one that the person has elsewhere.
 */
async function isOwn(installed: string, path: string): Promise<boolean> {
  const found = await lstat(path).catch(() => null);
  if (!found?.isDirectory()) return false;
  return found.uid === process.getuid?.() || found.uid === (await stat(installed)).uid;
}

async function* copiesBeside(installed: string) {
  for (const name of await readdir(dirname(installed))) {
    const path = join(dirname(installed), name);
    const unpacked = readUnpackedPath(installed, path);
    if (unpacked && (await isOwn(installed, path))) yield { path, ...unpacked };
  }
}

/** The files of a copy by their names in the installed folder. */
export async function filesOf(top: string): Promise<Map<string, string>> {
  const entries = await readdir(top, { recursive: true, withFileTypes: true });
  const files = entries.filter((entry) => entry.isFile()).map((entry) => join(entry.parentPath, entry.name));
  // the archive's own folder lies between
  return new Map(files.map((file) => [relative(top, file).replace(/^[^/]+\//, ''), file]));
}

export async function isOlder(installed: string, version: string): Promise<boolean> {
  const there = await readFolderVersion(installed);
  return there === null || compareVersions(there, version) < 0;
}

/**
 * What is left of runs that were cut short while they put this version in the installed place. The executable goes first, and
 * what tells the version last.
 */
export async function findRests(installed: string, version: string): Promise<readonly string[]> {
  if (!(await isOlder(installed, version))) return [];
  const rests: string[] = [];
  for await (const copy of copiesBeside(installed)) {
    if (copy.version !== version) continue;
    const files = await filesOf(copy.path);
    if (!files.has(PROGRAM) && files.has(ABOUT)) rests.push(copy.path);
  }
  return rests;
}

/** Removes copies that this program never installed. Those of other programs go when they are too old to be needed. */
export async function removeOldCopies({ installed, mark }: CopyPlace, currentVersion: string, now: number) {
  const rests = await findRests(installed, currentVersion); // this start could not put these files in place, but the next one may
  for await (const { path, mark: its } of copiesBeside(installed)) {
    const isOver = its === mark || now - (await stat(path)).mtimeMs > DAY_MS;
    if (isOver && !rests.includes(path)) await removeCopy(installed, path);
  }
}
