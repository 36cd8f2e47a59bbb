import { mkdir, open, readdir, rename, rm } from 'node:fs/promises';
import { dirname, join, relative } from 'node:path';
import { type InstalledCopy, PROGRAM, readFolderVersion, readUnpackedPath } from '../installed-copy.ts';
import { lockFile } from '../lock-file.ts';
import { syncFolder, syncNames } from './sync-folder.ts';
import { compareVersions } from './update-manifest.ts';

/** The last file to arrive: it tells that all the others are there. */
const ABOUT = join('resources', 'app.json');

/**
 * Moves the update that runs into the installed folder, the executable first and in one step: so whoever starts the program
 * finds a whole one at any time. A run that was cut short is finished by the next, which is that same executable.
 */
export async function takePlace(copy: InstalledCopy, version: string): Promise<void> {
  if (copy.isPackage) return;
  const unpacked = copy.unpacked ?? (await findUnfinished(copy.folder, version));
  if (!unpacked) return;
  const installed = await open(copy.folder);
  try {
    await lockFile(installed, { wait: true }); // two profiles can restart at once
    if (await isOlder(copy.folder, version)) await moveFiles(unpacked, copy.folder);
    await rm(unpacked, { recursive: true, force: true });
    await syncNames(dirname(copy.folder));
  } finally {
    await installed.close();
  }
}

async function isOlder(folder: string, version: string): Promise<boolean> {
  const there = await readFolderVersion(folder);
  return there === null || compareVersions(there, version) < 0;
}

async function findUnfinished(folder: string, version: string): Promise<string | undefined> {
  if (!(await isOlder(folder, version))) return;
  const parent = dirname(folder);
  const names = await readdir(parent);
  return names.map((name) => join(parent, name)).find((path) => readUnpackedPath(folder, path)?.version === version);
}

async function moveFiles(unpacked: string, installed: string): Promise<void> {
  const entries = await readdir(unpacked, { recursive: true, withFileTypes: true });
  const files = entries.filter((entry) => entry.isFile()).map((entry) => join(entry.parentPath, entry.name));
  // the archive's own folder lies between
  const names = new Map(files.map((file) => [relative(unpacked, file).replace(/^[^/]+\//, ''), file]));
  const others = [...names.keys()].filter((name) => name !== PROGRAM && name !== ABOUT);
  for (const name of [PROGRAM, ...others, ABOUT]) {
    const from = names.get(name);
    if (!from) continue; // moved by a run that was cut short
    if (name === ABOUT) await syncFolder(installed);
    await mkdir(dirname(join(installed, name)), { recursive: true });
    await rename(from, join(installed, name));
  }
  await syncFolder(installed);
}
