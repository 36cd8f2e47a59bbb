// npm start: opens the program, with a relay and a file server on this computer. `--online` leaves these out; all other
// arguments go to the program.
import { spawn } from 'node:child_process';
import { existsSync, mkdirSync } from 'node:fs';
import { constants } from 'node:os';
import { join, resolve } from 'node:path';
import { fileURLToPath } from 'node:url';
import { buildAndMark, isUpToDate } from './build-when-changed.mjs';
import { noteProgram, programsRun, withLock } from './processes.mjs';
import { startServices } from './start-services.mjs';

const root = fileURLToPath(new URL('..', import.meta.url));
/** Tests start something small in the program's place, and keep its services apart. */
const { QUENDLE_START_PROGRAM: standIn, QUENDLE_START_FOLDER: folder } = process.env;
const local = resolve(folder ?? join(root, '.local'));
const main = join(root, 'dist/desktop/main.js');
const SOURCES = ['app', 'desktop', 'lib', 'obrin-login', 'plosket', 'web', 'scripts/build.mjs', 'package-lock.json'];

if (process.platform === 'linux' && !process.env.DISPLAY && !process.env.WAYLAND_DISPLAY) {
  stop('Quendle opens a window, and there is no display here to open it on.');
}
try {
  mkdirSync(local, { recursive: true, mode: 0o700 });
  const program = await withLock(local, startProgram);
  passSignals(program);
  program.once('exit', (code, signal) => process.exit(code ?? 128 + constants.signals[signal]));
} catch (error) {
  stop(error.message);
}

async function startProgram() {
  if (!standIn) await buildProgram();
  const args = process.argv.slice(2).filter((arg) => arg !== '--online');
  const env = { ...process.env };
  if (!process.argv.includes('--online')) env.QUENDLE_DESKTOP_SERVICES = await startServices({ root, local });
  const program = spawn(process.execPath, [standIn ?? main, ...args], { env, stdio: 'inherit' });
  noteProgram(local, program.pid);
  return program;
}

async function buildProgram() {
  const product = { root, sources: SOURCES, mark: join(root, 'dist/built-from') };
  if (isUpToDate(product)) return;
  if (existsSync(main) && programsRun(local)) {
    // that one serves its pages from the built files
    console.log('Another Quendle started from here still runs, so this one opens without your latest changes.');
    return;
  }
  console.log('Building …');
  await buildAndMark(product, () => run(process.execPath, ['scripts/build.mjs']));
}

function run(command, args) {
  return new Promise((done, fail) => {
    const child = spawn(command, args, { cwd: root, stdio: 'inherit' });
    child.once('error', fail).once('exit', (code) => (code === 0 ? done() : fail(new Error('The build failed.'))));
  });
}

/** A terminal interrupts the program by itself: a second time could cut its closing short. */
function passSignals(program) {
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) {
    process.on(signal, () => {
      if (signal !== 'SIGINT' || !process.stdin.isTTY) program.kill(signal);
    });
  }
}

function stop(sentence) {
  console.error(sentence);
  process.exit(1);
}
