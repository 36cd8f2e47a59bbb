import { spawn } from 'node:child_process';
import { join } from 'node:path';
import { logFailure } from '../../log-failure.ts';
import { findBrowser } from '../find-browser.mjs';
import { createInstanceLock } from '../linux/instance-lock.ts';
import { keepAwake } from '../linux/keep-awake.ts';
import { createKeyStorage } from '../linux/key-storage.ts';
import { createLauncherBadge } from '../linux/launcher-badge.ts';
import { claimScheme } from '../linux/link-scheme.ts';
import { openOutside } from '../linux/open-outside.ts';
import { watchSleep } from '../linux/sleep.ts';
import type { KeyStorage, MainOptions, MenuItem, Shell } from '../shell.ts';
import type { Session } from './connection.ts';
import { readDisplays, watchDisplays } from './displays.ts';
import { type Engine, launchEngine } from './launch.ts';
import type { Page } from './page.ts';
import { createPageScripts } from './page-scripts.ts';
import { runStandardItem } from './standard-items.ts';
import { openViewer } from './viewer.ts';
import { openWindows, type Windows } from './windows.ts';

export type ChromiumShellOptions = {
  readonly platform: string;
  /** The folder that holds everything of the person who runs the program. */
  readonly profile: string;
  /** The scripts built from `page/`. */
  readonly scriptsFolder: string;
  readonly origin: string;
  readonly headless?: boolean;
  readonly extraFlags?: readonly string[];
  /** Base64 SHA-256 of the public key of a certificate that counts as valid: servers on this computer use one. */
  readonly trustedCertificate?: string;
  /** Connections to this computer and its network need no question. */
  readonly grantLocalNetwork?: boolean;
  /** The engine's program, where it is not the installed one. */
  readonly chromium?: string;
  /** Ends this process. */
  exit?(): void;
};

/** For tests and measurements: what the program itself never needs. */
export type ChromiumShell = Shell & {
  /** The main window's page. */
  page(): Session;
  /** The engine's process. */
  engine(): Promise<number | undefined>;
};

/** Tests of calls within this computer name another policy. */
const ADDRESS_POLICY = '--webrtc-ip-handling-policy';

const NO_KEYS: KeyStorage = {
  available: async () => false,
  seal: () => Promise.reject(new Error('There is no storage for secrets')),
  unseal: () => Promise.reject(new Error('There is no storage for secrets')),
};

/** The program's window and its place in the system, on an installed Chromium. */
export function createChromiumShell(options: ChromiumShellOptions): ChromiumShell {
  const { platform, profile, origin } = options;
  const isLinux = platform === 'linux';
  const instance = isLinux ? createInstanceLock(profile) : undefined;
  const scripts = createPageScripts(options.scriptsFolder);
  /** Ends with the main window; a later window starts another one. */
  let engine: Promise<Engine> | undefined;
  let engineEnds: Promise<void> | undefined;
  let windows: Windows | undefined;
  let allowQuit = async () => true;
  let quitting = false;
  let restartWith: readonly string[] | undefined;

  function startEngine({ title, bounds, maximized }: Pick<MainOptions, 'title' | 'bounds' | 'maximized'>) {
    const program = options.chromium ?? findBrowser();
    if (!program) throw new Error('Quendle needs Chromium or Chrome, which is not installed');
    const started = launchEngine({
      program,
      folder: join(profile, 'engine'),
      origin,
      title,
      bounds,
      maximized,
      headless: options.headless ?? false,
      extraFlags: options.extraFlags ?? [],
      ...(options.trustedCertificate && { trustedCertificate: options.trustedCertificate }),
    });
    engine = started;
    return started;
  }

  /** Asked before there is a window, the engine starts with the place that it remembers itself. */
  const displays = async () => {
    const running = engine ?? startEngine({ title: 'Quendle', bounds: {}, maximized: false });
    return readDisplays((await running).connection);
  };

  function run(item: MenuItem, page: Page): void {
    item.click?.();
    if (!item.role) return;
    const close = () => void (page === windows?.page ? windows.main.close() : page.destroy());
    const needs = { page: page.session, platform, close, quit: () => void quit() };
    runStandardItem(item.role, needs).catch((error: unknown) => {
      if (!page.closed) logFailure('Menu', error);
    });
  }

  /** False when the program or its window stays. */
  async function mayQuit(): Promise<boolean> {
    try {
      return (await allowQuit()) && (!windows || (await windows.close()));
    } catch (error) {
      logFailure('Quitting', error);
      return false;
    }
  }

  async function quit(): Promise<void> {
    if (quitting) return;
    quitting = true;
    if (!(await mayQuit())) {
      quitting = false;
      restartWith = undefined;
      return;
    }
    await (await engine)?.close();
    await engineEnds;
    await instance?.release();
    if (restartWith) startAgain(restartWith);
    (options.exit ?? process.exit)();
  }

  return {
    platform,
    lock: async (args, second) => instance?.lock(args, second) ?? true,

    async openMain(wanted, rules) {
      const isEarly = engine !== undefined;
      const running = await (engine ?? startEngine(wanted));
      const opened = await openWindows({
        connection: running.connection,
        origin,
        platform,
        localNetwork: options.grantLocalNetwork ?? false,
        hidesAddresses: !options.extraFlags?.some((flag) => flag.startsWith(ADDRESS_POLICY)),
        scripts,
        options: wanted,
        rules,
        run,
      }).catch(async (error: unknown) => {
        await running.started; // knows better what went wrong
        throw error;
      });
      windows = opened;
      opened.main.on('closed', () => {
        windows = undefined;
        engine = undefined;
        engineEnds = running.close();
      });
      const { place } = opened;
      if (isEarly) await place.move(wanted.bounds);
      if (isEarly && wanted.maximized) await place.maximize();
      return opened.main;
    },
    async openViewer(wanted) {
      if (!engine) throw new Error('A viewer needs the main window');
      return openViewer((await engine).connection, wanted);
    },
    displays,
    onDisplays: (changed) => watchDisplays(async () => (engine ? displays() : []), changed),
    cursor: async () => ({ x: 0, y: 0 }),

    power: (sleep, wake) => (isLinux ? watchSleep({ sleep, wake }) : () => {}),
    keepAwake: () => (isLinux ? keepAwake() : () => {}),
    badge: isLinux ? createLauncherBadge() : () => {},
    openOutside: async (url) => isLinux && openOutside(url),
    claimScheme: async (scheme) => (isLinux ? claimScheme(scheme) : undefined),
    keys: isLinux ? createKeyStorage() : NO_KEYS,

    beforeQuit(allow) {
      allowQuit = allow;
    },
    quit: () => void quit(),
    relaunch(args) {
      restartWith = args;
      void quit();
    },

    page() {
      if (!windows) throw new Error('No main window is open');
      return windows.page.session;
    },
    engine: async () => (await engine)?.pid,
  };
}

/** The same program with other arguments, on its own from the first moment. */
function startAgain(args: readonly string[]): void {
  const [program, script = ''] = process.argv as [string, ...string[]];
  spawn(program, [...process.execArgv, script, ...args], { detached: true, stdio: 'ignore' }).unref();
}
