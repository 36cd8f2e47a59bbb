import { open, readdir } from 'node:fs/promises';
import { join } from 'node:path';

const onWindows = process.platform === 'win32';

/** Resolves once everything in a folder would outlast a power cut: files, and the names that they have there. */
export async function syncFolder(folder: string): Promise<void> {
  for (const entry of await readdir(folder, { withFileTypes: true })) {
    const path = join(folder, entry.name);
    if (entry.isDirectory()) await syncFolder(path);
    else if (entry.isFile()) await sync(path);
  }
  await syncNames(folder);
}

/** The names in a folder, not what they stand for. Windows opens no folder. */
export async function syncNames(folder: string): Promise<void> {
  if (!onWindows) await sync(folder);
}

async function sync(path: string): Promise<void> {
  const file = await open(path, onWindows ? 'r+' : 'r'); // on Windows only a writer may sync a file
  try {
    await file.sync();
  } finally {
    await file.close();
  }
}
