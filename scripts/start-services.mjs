import { spawn } from 'node:child_process';
import { closeSync, existsSync, mkdirSync, openSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { buildAndMark, isUpToDate } from './build-when-changed.mjs';
import { isRunning } from './processes.mjs';

const SOURCES = ['testing', 'lib', 'scripts/build-services.mjs', 'package-lock.json'];

/**
 * Starts the local relay and file server unless they run. Gives the file that tells a program about them, and a promise that
 * rejects when they cannot start. From the second time on a program need not wait for it: it knows their ports and certificate,
 * which they keep.
 *
 * @param {{ root: string, local: string }} folders
 * @returns {Promise<{ description: string, started?: Promise<void> }>}
 */
export async function startServices({ root, local }) {
  const description = join(local, 'services.json');
  if (isRunning(join(local, 'services-process'))) return { description };
  const folder = join(local, 'services');
  const product = {
    root,
    sources: SOURCES,
    mark: join(folder, 'built-from'),
    build: ['scripts/build-services.mjs', folder],
  };
  if (!isUpToDate(product)) {
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    rmSync(description, { force: true }); // new ones may describe themselves in another way
    buildAndMark(product);
  }
  const started = startProcess(local);
  if (!existsSync(description)) await started;
  return { description, started };
}

async function startProcess(local) {
  const log = openSync(join(local, 'services.log'), 'w', 0o600);
  const script = fileURLToPath(new URL('services.mjs', import.meta.url));
  const services = spawn(process.execPath, [script, local], {
    cwd: local,
    detached: true,
    stdio: ['ignore', log, log, 'ipc'],
  });
  closeSync(log);
  const problem = await new Promise((resolve) => {
    services.once('message', (message) => resolve(message.problem));
    services.once('error', (error) => resolve(error.message));
    services.once('exit', () => resolve(`The local relay and file server cannot start. See ${local}/services.log.`));
  });
  if (problem) throw new Error(problem);
  services.disconnect();
  services.unref();
}
