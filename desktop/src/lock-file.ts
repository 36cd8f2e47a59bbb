import { spawn } from 'node:child_process';
import { once } from 'node:events';
import type { FileHandle } from 'node:fs/promises';

/**
 * Takes the system's own lock on a file or folder; false when another process has it and this one does not wait. It belongs
 * to the open file, which the helper shares with this process: so it stays when the helper has ended.
 */
export async function lockFile(file: FileHandle, { wait = false } = {}): Promise<boolean> {
  const helper = spawn('flock', wait ? ['3'] : ['-n', '3'], { stdio: ['ignore', 'ignore', 'ignore', file.fd] });
  const [code] = await once(helper, 'exit');
  if (code !== 0 && code !== 1) throw new Error('The folder cannot be locked');
  return code === 0;
}
