import { mkdir, open, rename } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { type InstalledCopy, PROGRAM } from '../installed-copy.ts';
import { lockFile } from '../lock-file.ts';
import { ABOUT, filesOf, findRests, isOlder, removeCopy } from './staged-copy.ts';
import { syncFolder, syncNames } from './sync-folder.ts';

/**
 * Moves the update that runs into the installed folder, the executable first and in one step: so a person who starts the program
 * finds a whole one at any time. A run that was cut short is finished by the next, which is that same executable.
 */
export async function takePlace(copy: InstalledCopy, version: string): Promise<void> {
  if (copy.isPackage) return;
  const find = async () => (copy.unpacked ? [copy.unpacked] : findRests(copy.folder, version));
  if ((await find()).length === 0) return;
  const installed = await open(copy.folder);
  try {
    await lockFile(installed, { wait: true }); // two profiles can restart at once
    const unpacked = await find();
    if (await isOlder(copy.folder, version)) await moveFiles(unpacked, copy.folder);
    for (const each of unpacked) await removeCopy(copy.folder, each);
    await syncNames(dirname(copy.folder));
  } finally {
    await installed.close();
  }
}

async function moveFiles(unpacked: readonly string[], installed: string): Promise<void> {
  // several runs may have been cut short: one has all the missing files, and files of the same name are equal
  const files = new Map((await Promise.all(unpacked.map(filesOf))).flatMap((each) => [...each]));
  const others = [...files.keys()].filter((name) => name !== PROGRAM && name !== ABOUT);
  for (const name of [PROGRAM, ...others, ABOUT]) {
    const from = files.get(name);
    if (!from) continue; // moved by a run that was cut short
    if (name === ABOUT) await syncFolder(installed);
    await mkdir(dirname(join(installed, name)), { recursive: true });
    await rename(from, join(installed, name));
  }
  await syncFolder(installed);
}
