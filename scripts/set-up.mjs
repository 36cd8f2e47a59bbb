// Runs first in `npm start`, and before `npm test`: installs what they need, or says what to install. Uses nothing but Node.
import { spawnSync } from 'node:child_process';
import { existsSync, readdirSync, readFileSync, statSync } from 'node:fs';
import { fileURLToPath } from 'node:url';
import { findBrowser, findCommand, missingBrowser } from '../desktop/src/shell/find-browser.mjs';
import { canBuildWith } from './node-version.mjs';

const onWindows = process.platform === 'win32';
const root = fileURLToPath(new URL('..', import.meta.url));

/** What must be on the machine: how to tell, and the name of Debian's package. */
const PROGRAMS = [
  { is: () => findCommand(onWindows ? 'openssl.exe' : 'openssl'), package: 'openssl', name: 'openssl' },
  {
    is: () => findBrowser(),
    package: 'chromium',
    name: missingBrowser('Chromium or Chrome (or set CHROMIUM to its path)'),
  },
];

/**
 * Tests that open windows do so on a display of their own, which only Linux has. Their calls go over a relay of their own, and some
 * of the people in them use other browsers.
 */
const TEST_PROGRAMS = [
  { is: () => findCommand('Xvfb'), package: 'xvfb', name: 'xvfb' },
  { is: () => findCommand('openbox'), package: 'openbox', name: 'openbox' },
  { is: () => findCommand('xdotool'), package: 'xdotool', name: 'xdotool' },
  { is: () => findCommand('xev'), package: 'x11-utils', name: 'xev' },
  { is: () => findCommand('dbus-daemon'), package: 'dbus', name: 'dbus' },
  { is: () => findCommand('turnserver'), package: 'coturn', name: 'coturn' },
  { is: () => findCommand('firefox-esr') ?? findCommand('firefox'), package: 'firefox-esr', name: 'Firefox' },
  { is: () => findCommand('WebKitWebDriver'), package: 'webkit2gtk-driver', name: 'WebKitWebDriver' },
];

const { node } = process.versions;
if (!canBuildWith(node)) {
  stop(
    `Install Node.js 22.12 or later from https://nodejs.org, then start this again. The one that ran this is ${node}.`,
  );
}
const wanted = [...PROGRAMS];
if (process.argv.includes('--tests') && process.platform === 'linux') wanted.push(...TEST_PROGRAMS);
installPrograms(wanted.filter((program) => !program.is()));
installPackages();

function installPrograms(missing) {
  if (missing.length === 0) return;
  const { CHROMIUM } = process.env;
  if (CHROMIUM && !findBrowser()) stop(`CHROMIUM is set to "${CHROMIUM}", and no program is there.`);
  if (!isDebianRoot()) askFor(missing);
  const packages = missing.map((program) => program.package);
  console.log(`Installing ${packages.join(', ')} …`);
  const env = { ...process.env, DEBIAN_FRONTEND: 'noninteractive' };
  run('apt-get', ['update', '-q'], env);
  run('apt-get', ['install', '-q', '-y', ...packages], env);
  const still = missing.filter((program) => !program.is());
  if (still.length > 0) askFor(still);
}

function askFor(programs) {
  const names = new Intl.ListFormat('en').format(programs.map((program) => program.name));
  stop(`Install ${names}, then start this again.`);
}

/** npm writes its own lock file into node_modules last: without it, an installation was never finished. */
function installPackages() {
  const installed = changedAt('node_modules/.package-lock.json');
  if (installed >= changedAt('package-lock.json') && hasBundler()) return;
  console.log('Installing packages …');
  run('npm', ['ci', '--no-audit', '--no-fund'], process.env);
}

/** Packages that were installed with an older Node lack its part for this system, also once there is a newer one. */
function hasBundler() {
  const folder = `${root}/node_modules/@rolldown`;
  return existsSync(folder) && readdirSync(folder).some((name) => name.startsWith('binding-'));
}

function changedAt(path) {
  return statSync(`${root}/${path}`, { throwIfNoEntry: false })?.mtimeMs ?? Number.NEGATIVE_INFINITY;
}

function isDebianRoot() {
  if (process.platform !== 'linux' || process.getuid?.() !== 0) return false;
  try {
    return /^ID="?debian"?$/m.test(readFileSync('/etc/os-release', 'utf8'));
  } catch {
    return false;
  }
}

function run(command, args, env) {
  // npm is a script on Windows, which only a shell can start
  const { status, error } = spawnSync(command, args, { cwd: root, env, stdio: 'inherit', shell: onWindows });
  if (status !== 0) stop(`${command} ${args[0]} failed${error ? `: ${error.message}` : '.'}`);
}

function stop(sentence) {
  console.error(sentence);
  process.exit(1);
}
