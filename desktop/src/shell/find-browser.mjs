// Finds the installed browser engine. The set-up runs this before any package is there, and the desktop process
// uses the same rules: so it is plain JavaScript that needs nothing but Node.
import { accessSync, closeSync, constants, openSync, readSync, realpathSync, statSync } from 'node:fs';
import { posix, win32 } from 'node:path';

const COMMANDS = {
  linux: ['chromium', 'google-chrome-stable', 'google-chrome', 'chromium-browser', 'google-chrome-beta', 'chrome'],
  darwin: ['chromium', 'google-chrome'],
  win32: ['chrome.exe', 'chromium.exe'],
};

/**
 * The engine's absolute path, or null. `CHROMIUM` names it, as a path or a command; what it names is never replaced
 * by another one.
 *
 * @param {NodeJS.ProcessEnv} [env]
 * @param {NodeJS.Platform} [platform]
 * @returns {string | null}
 */
export function findBrowser(env = process.env, platform = process.platform) {
  if (env.CHROMIUM) return findCommand(env.CHROMIUM, env, platform);
  return onPath(env, platform).find((path) => !isSnap(path)) ?? usualPlaces(env, platform).find(isProgram) ?? null;
}

/**
 * What a person needs for whom `findBrowser` gives null: the usual words, unless the engine is there as a snap. On Ubuntu, they would
 * install the same one again.
 *
 * @param {string} usual
 * @param {NodeJS.ProcessEnv} [env]
 * @param {NodeJS.Platform} [platform]
 * @returns {string}
 */
export const missingBrowser = (usual, env = process.env, platform = process.platform) =>
  !env.CHROMIUM && onPath(env, platform).some(isSnap)
    ? 'Google Chrome (the Chromium that you have is a snap, which may not open the folder with your rooms)'
    : usual;

const onPath = (env, platform) =>
  (COMMANDS[platform] ?? COMMANDS.linux).flatMap((command) => findCommand(command, env, platform) ?? []);

/**
 * The absolute path of a program given by its path or its name on the PATH.
 *
 * @param {string} command
 * @param {NodeJS.ProcessEnv} [env]
 * @param {NodeJS.Platform} [platform]
 * @returns {string | null}
 */
export function findCommand(command, env = process.env, platform = process.platform) {
  const { delimiter, isAbsolute, join, resolve } = platform === 'win32' ? win32 : posix;
  if (/[\\/]/.test(command)) return isProgram(command) ? resolve(command) : null;
  const folders = (env.PATH ?? env.Path ?? '').split(delimiter).filter(isAbsolute);
  return folders.map((folder) => join(folder, command)).find(isProgram) ?? null;
}

/** Where installers put the engine on systems that do not use the PATH for it. */
function usualPlaces(env, platform) {
  if (platform === 'darwin') {
    const apps = ['/Applications', ...(env.HOME ? [`${env.HOME}/Applications`] : [])];
    const names = ['Chromium', 'Google Chrome'];
    return apps.flatMap((folder) => names.map((name) => `${folder}/${name}.app/Contents/MacOS/${name}`));
  }
  if (platform === 'win32') {
    const roots = [env.ProgramFiles, env['ProgramFiles(x86)'], env.LOCALAPPDATA].filter(Boolean);
    return roots.flatMap((root) => [
      win32.join(root, 'Google', 'Chrome', 'Application', 'chrome.exe'),
      win32.join(root, 'Chromium', 'Application', 'chrome.exe'),
    ]);
  }
  return [];
}

function isProgram(path) {
  try {
    accessSync(path, constants.X_OK);
    return statSync(path).isFile();
  } catch {
    return false;
  }
}

/** A snap may not open hidden folders, where profiles lie. Ubuntu's `chromium-browser` only hands over to one. */
function isSnap(path) {
  if (/(^|\/)snap(\/|$)/.test(realpathSync(path))) return true;
  const start = Buffer.alloc(4096);
  const file = openSync(path, 'r');
  try {
    const length = readSync(file, start);
    return start.toString('latin1', 0, 2) === '#!' && start.toString('latin1', 0, length).includes('/snap/bin/');
  } finally {
    closeSync(file);
  }
}
