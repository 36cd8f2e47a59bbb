import { readdir, readFile } from 'node:fs/promises';
import { join, relative } from 'node:path';

/** Every file of the folder in which one of these stands, in any form in which the engine writes texts. */
export async function traces(folder: string, sought: readonly (string | Uint8Array)[]): Promise<string[]> {
  const found: string[] = [];
  for (const entry of await readdir(folder, { recursive: true, withFileTypes: true })) {
    if (!entry.isFile()) continue;
    const file = join(entry.parentPath, entry.name);
    const content = await readFile(file).catch(() => Buffer.alloc(0)); // gone since
    // as bytes: a search for a text in UTF-16 looks at every second place only
    const stands = (each: string | Uint8Array) =>
      content.includes(Buffer.from(each)) ||
      (typeof each === 'string' && content.includes(Buffer.from(each, 'utf16le')));
    found.push(...sought.filter(stands).map((each) => `${relative(folder, file)}: ${each}`));
  }
  return found;
}
