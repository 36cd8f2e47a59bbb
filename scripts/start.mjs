// npm start: becomes the program, with a relay and a file server on this computer. `--online` leaves these out; all other
// arguments go to the program.
import '../desktop/src/hide-arguments.mjs';
import { existsSync, mkdirSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { fileURLToPath, pathToFileURL } from 'node:url';
import { findCommand } from '../desktop/src/shell/find-browser.mjs';
import { buildAndMark, isUpToDate } from './build-when-changed.mjs';
import { noteProgram, programsRun, withLock } from './processes.mjs';
import { programBuild } from './program-build.mjs';
import { startServices } from './start-services.mjs';

const root = fileURLToPath(new URL('..', import.meta.url));
/** Tests start something small in the program's place, and keep its services apart. */
const { QUENDLE_START_PROGRAM: standIn, QUENDLE_START_FOLDER: folder } = process.env;
const local = resolve(folder ?? join(root, '.local'));
const { folder: built, product } = programBuild(root);
const main = join(root, built, 'desktop/main.js');

if (process.platform === 'linux' && !process.env.DISPLAY && !process.env.WAYLAND_DISPLAY) {
  stop('Quendle opens a window, and there is no display here to open it on.');
}
try {
  mkdirSync(local, { recursive: true, mode: 0o700 });
  await withLock(local, start);
} catch (error) {
  stop(error.message); // also when the window has opened meanwhile: without a relay it reaches nobody
}

async function start() {
  // before it a fresh checkout has no packages, so nothing that is imported above needs any
  await import('./set-up.mjs');
  if (!standIn) buildProgram();
  noteProgram(local);
  if (process.argv.includes('--online')) return openProgram();
  const services = await startServices({ root, local });
  process.env.QUENDLE_DESKTOP_SERVICES = services.description;
  // it passes the media of calls on to coturn
  if (process.platform === 'linux' && findCommand('turnserver')) {
    process.env.QUENDLE_DESKTOP_WIRREL_NODE ??= join(local, 'wirrel-node.mjs');
  }
  await Promise.all([services.started, openProgram()]);
}

function buildProgram() {
  if (isUpToDate(product)) return;
  if (existsSync(main) && programsRun(local)) {
    // that one serves its pages from the built files
    console.log('Another Quendle started from here still runs, so this one opens without your latest changes.');
    return;
  }
  console.log('Building …');
  buildAndMark(product);
}

async function openProgram() {
  const program = standIn ?? main;
  const [node, , ...args] = process.argv;
  process.argv = [node, program, ...args.filter((arg) => arg !== '--online')];
  await import(pathToFileURL(program).href);
}

function stop(sentence) {
  console.error(sentence);
  process.exit(1);
}
