import { readFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { isRecord } from '../../lib/check.ts';

/** The place of an installed program. */
export type InstalledCopy = {
  readonly folder: string;
  readonly program: string;
  /** The program was unpacked here as an update, and runs from here until it has taken the installed place. */
  readonly unpacked?: string;
  /** The system's package manager brings updates. */
  readonly isPackage: boolean;
};

/** The name of the program's executable. */
export const PROGRAM = process.platform === 'win32' ? 'Quendle.exe' : 'quendle';
/** The name of an update's folder. It lies beside the installed one until it takes its place. */
const UNPACKED = /^(.+)\.update-(\d+\.\d+\.\d+)\.(\w+)$/;

/** Finds the installed copy to which the running executable belongs. */
export async function findInstalledCopy(executable: string): Promise<InstalledCopy> {
  const top = dirname(dirname(executable));
  const installed = UNPACKED.exec(top)?.[1];
  const folder = installed ?? dirname(executable);
  return {
    folder,
    program: join(folder, PROGRAM),
    ...(installed && { unpacked: top }),
    isPackage: (await readPackageVersion(folder)) !== null,
  };
}

/** On macOS the program lies in `Quendle.app/Contents/MacOS`. */
export const bundleOf = ({ folder }: InstalledCopy): string => dirname(dirname(folder));

/** Null when a folder beside the installed one is no update of it. */
export function readUnpackedPath(installed: string, path: string) {
  const [, of, version, mark] = UNPACKED.exec(path) ?? [];
  return of === installed ? { version, mark } : null;
}

export const unpackedPath = (installed: string, version: string, mark: string) =>
  `${installed}.update-${version}.${mark}`;

/** The version that the package manager has installed, which may be newer than the running one. Null in any other copy. */
export async function readPackageVersion(folder: string): Promise<string | null> {
  const text = await readFile(join(folder, 'resources', 'quendle-version'), 'utf8').catch(() => '');
  return text.trim() || null;
}

/** The version that lies in a folder, which may be newer than the one that was started from it. */
export async function readFolderVersion(folder: string): Promise<string | null> {
  try {
    const about: unknown = JSON.parse(await readFile(join(folder, 'resources', 'app.json'), 'utf8'));
    return isRecord(about) && typeof about.version === 'string' ? about.version : null;
  } catch {
    return null;
  }
}
