import { execFile } from 'node:child_process';
import { access, mkdir, readdir, rm, stat } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { promisify } from 'node:util';
import { PROGRAM, readUnpackedPath, unpackedPath } from '../installed-copy.ts';
import { windowsProgram } from '../windows-program.ts';
import { syncFolder, syncNames } from './sync-folder.ts';

/** An update that was unpacked beside the installed folder, and whole when it came there. */
export type StagedCopy = { readonly version: string; readonly program: string };

const DAY_MS = 24 * 60 * 60 * 1000;

const run = promisify(execFile);

export type CopyPlace = {
  readonly installed: string;
  /** Several programs may update one installed folder. This is part of the names that only this one uses. */
  readonly mark: string;
};

export async function stageCopy(
  archive: string,
  { version, platform, arch }: { readonly version: string; readonly platform: string; readonly arch: string },
  { installed, mark }: CopyPlace,
): Promise<StagedCopy> {
  const top = unpackedPath(installed, version, mark);
  const folder = `Quendle-${platform}-${arch}`;
  await mkdir(top);
  try {
    const [tar, owner] = platform === 'win32' ? [windowsProgram('tar.exe'), []] : ['tar', ['--no-same-owner']];
    await run(tar, ['-xf', archive, '-C', top, ...owner]).catch(() => {
      throw new Error('the update archive could not be unpacked');
    });
    if (!(await isWhole(top, folder))) throw new Error('the update archive does not hold a Quendle folder');
    await syncFolder(top);
    await syncNames(dirname(top));
  } catch (error) {
    await rm(top, { recursive: true, force: true });
    throw error;
  }
  return { version, program: join(top, folder, PROGRAM) };
}

async function isWhole(top: string, folder: string): Promise<boolean> {
  if ((await readdir(top)).join() !== folder) return false;
  const needed = [PROGRAM, 'resources/app.json'].map((name) => access(join(top, folder, name)));
  return Promise.all(needed).then(
    () => true,
    () => false,
  );
}

/** Removes what this program never took. What belongs to others goes when it is so old that nobody can need it. */
export async function removeOldCopies({ installed, mark }: CopyPlace, now: number): Promise<void> {
  const parent = dirname(installed);
  for (const name of await readdir(parent)) {
    const path = join(parent, name);
    const unpacked = readUnpackedPath(installed, path);
    if (!unpacked) continue;
    const isOver = unpacked.mark === mark || now - (await stat(path)).mtimeMs > DAY_MS;
    if (isOver) await rm(path, { recursive: true, force: true });
  }
}
