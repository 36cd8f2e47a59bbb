import { spawn } from 'node:child_process';
import { closeSync, mkdirSync, openSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { buildAndMark, isUpToDate } from './build-when-changed.mjs';
import { isRunning } from './processes.mjs';

const SOURCES = ['testing', 'lib/check.ts', 'package-lock.json'];

/**
 * Starts the local relay and file server unless they run. Gives the file that tells a program about them.
 *
 * @param {{ root: string, local: string }} folders
 */
export async function startServices({ root, local }) {
  if (!isRunning(join(local, 'services-process'))) {
    const folder = join(local, 'services');
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    const product = { root, sources: SOURCES, mark: join(folder, 'built-from') };
    if (!isUpToDate(product)) await buildAndMark(product, () => bundle(root, folder));
    await startProcess(local);
  }
  return join(local, 'services.json');
}

/** One file with all that it imports: it starts twice as fast as the sources would, and needs no packages. */
async function bundle(root, outDir) {
  const { build } = await import('vite');
  await build({
    configFile: false,
    logLevel: 'warn',
    root,
    ssr: { noExternal: true },
    build: { ssr: 'testing/local-services.ts', outDir, emptyOutDir: true, target: 'node20' },
  });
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
