// The process in which the local relay and file server live: apart from the programs that use them, so that it outlives
// the one that started it, and leaves when the last one has closed.
import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { pathToFileURL } from 'node:url';
import { noteProcess, programsRun, withLock } from './processes.mjs';

const [local] = process.argv.slice(2);
const note = join(local, 'services-process');

let services;
try {
  const { startLocalServices } = await import(pathToFileURL(join(local, 'services', 'local-services.js')).href);
  services = await startLocalServices(local);
} catch (error) {
  console.error(error);
  process.send({ problem: error.message });
  process.exit(1);
}
noteProcess(note);
process.send({ problem: null }, () => {}); // the callback: who started this may have ended, which is no error

// a program that is being started holds the lock until it is noted
while (programsRun(local) || !(await withLock(local, leaveWhenUnused))) await wait(1000);

async function leaveWhenUnused() {
  if (programsRun(local)) return false;
  await services.close();
  rmSync(note, { force: true });
  return true;
}
