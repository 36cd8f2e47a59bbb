import { readFile, realpath } from 'node:fs/promises';
import { resolve } from 'node:path';
import { getRawAsset } from 'node:sea';

/** The program's own files: pages, scripts, its version. */
export interface ProgramFiles {
  /** Names are such as `web/index.html`. Null when there is no such file. */
  read(name: string): Promise<Uint8Array | null>;
}

/** The files of a development build, which lie in a folder. */
export function filesIn(folder: string): ProgramFiles {
  return {
    async read(name) {
      try {
        const path = resolve(await realpath(folder), name);
        // a link inside the folder must not lead out of it
        return (await realpath(path)) === path ? await readFile(path) : null;
      } catch {
        return null;
      }
    },
  };
}

/** The files of an installed program. They lie in its executable, and stay readable when a newer one takes its place. */
export const filesInExecutable: ProgramFiles = {
  async read(name) {
    try {
      return new Uint8Array(getRawAsset(name) as ArrayBuffer);
    } catch {
      return null;
    }
  },
};

/** Reads a file without which the program cannot start. */
export async function readText(files: ProgramFiles, name: string): Promise<string> {
  const content = await files.read(name);
  if (!content) throw new Error(`${name} is missing`);
  return new TextDecoder().decode(content);
}
