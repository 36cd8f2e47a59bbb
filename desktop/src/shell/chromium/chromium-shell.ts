import { join } from 'node:path';
import type { InstalledCopy } from '../../installed-copy.ts';
import { logFailure } from '../../log-failure.ts';
import type { ProgramFiles } from '../../program-files.ts';
import { findBrowser, missingBrowser } from '../find-browser.mjs';
import { createInstanceLock } from '../instance-lock.ts';
import type { LocalName, MainOptions, MenuItem, Next, Shell } from '../shell.ts';
import { startAgain } from '../start-again.ts';
import { createSystem } from '../system.ts';
import type { Session } from './connection.ts';
import { readDisplays, watchDisplays } from './displays.ts';
import { type Engine, launchEngine } from './launch.ts';
import { createOwnScreen } from './own-screen.ts';
import type { Page } from './page.ts';
import { createPageScripts } from './page-scripts.ts';
import { runStandardItem } from './standard-items.ts';
import { notifyBySystem } from './system-notices.ts';
import { openViewer } from './viewer.ts';
import { openWindows, type Windows } from './windows.ts';

export type ChromiumShellOptions = {
  readonly platform: string;
  /** The folder that holds everything of the person who runs the program. */
  readonly profile: string;
  readonly files: ProgramFiles;
  readonly origin: string;
  /** The path of the program's picture. */
  readonly icon?: string;
  /** Absent in a development build. */
  readonly installed?: InstalledCopy | undefined;
  readonly headless?: boolean;
  readonly extraFlags?: readonly string[];
  /** Base64 SHA-256 of the public key of a certificate that counts as valid: servers on this computer use one. */
  readonly trustedCertificate?: string;
  /** Names of the servers with that certificate. */
  readonly localNames?: readonly LocalName[];
  /** Connections to this computer and its network need no question. */
  readonly grantLocalNetwork?: boolean;
  /** The engine's program, where it is not the installed one. */
  readonly chromium?: string;
  /** Ends this process. */
  exit?(): void;
};

/** The shell with what only tests and measurements need. */
export type ChromiumShell = Shell & {
  /** The main window's page. */
  page(): Session;
  /** The engine's process. */
  engine(): Promise<number | undefined>;
};

/** Tests of calls within this computer name another policy. */
const ADDRESS_POLICY = '--webrtc-ip-handling-policy';

/** The program's window and its place in the system, on an installed Chromium. */
export function createChromiumShell(options: ChromiumShellOptions): ChromiumShell {
  const { platform, profile, origin, installed } = options;
  const system = createSystem(platform, installed, options.icon ?? '');
  const instance = createInstanceLock(profile);
  const scripts = createPageScripts(options.files);
  /** The running engine. It ends with the main window, and a later window starts another one. */
  let engine: Promise<Engine> | undefined;
  let engineEnds: Promise<void> | undefined;
  let windows: Windows | undefined;
  let allowQuit = async () => true;
  let quitting = false;
  let restart: { readonly args: readonly string[]; readonly next?: Next | undefined } | undefined;

  function startEngine({ title, bounds, maximized }: Pick<MainOptions, 'title' | 'bounds' | 'maximized'>) {
    const program = options.chromium ?? findBrowser();
    if (!program) throw new Error(`Quendle needs ${missingBrowser('Chromium or Chrome, which is not installed')}`);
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
      ...(options.localNames && { localNames: options.localNames }),
    });
    engine = started;
    return started;
  }

  /** Reads the displays from the engine. Before there is a window, this starts the engine, which opens it where it was last. */
  const displays = async () => {
    const running = engine ?? startEngine({ title: 'Quendle', bounds: {}, maximized: false });
    // a second session at the main page, while it opens windows, may leave it covered by "Debugger paused in another tab"
    return readDisplays((await running).connection, windows?.page.session);
  };

  const screen = createOwnScreen({
    system: options.headless ? null : system.screen,
    displays,
    engine: async () => (await engine)?.pid,
  });

  /** Moves the window to its place, because an engine that was started early has opened it where it was last. */
  async function takePlace({ page, place }: Windows, { bounds, maximized }: MainOptions): Promise<void> {
    try {
      await place.move(bounds);
      if (maximized) await place.maximize();
    } catch (error) {
      if (!page.closed) logFailure('The window’s place', error);
    }
  }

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
      // a page that hangs can show no question
      if (windows && !(await windows.answers())) await windows.page.destroy();
      const asked = windows;
      if (await allowQuit()) return !windows || (await windows.close());
      // the person has not answered a question over a window that has closed since
      return asked !== windows && (await mayQuit());
    } catch (error) {
      logFailure('Quitting', error);
      return false;
    }
  }

  /** False when the program stays. */
  async function quit(): Promise<boolean> {
    if (quitting) return false;
    quitting = true;
    if (!(await mayQuit())) {
      quitting = false;
      restart = undefined;
      return false;
    }
    await (await engine)?.close();
    await engineEnds;
    await instance.release();
    if (restart) {
      const { args, next } = restart;
      const found = await next?.().catch((error: unknown) => logFailure('The update', error));
      await startAgain({ args, installed: installed?.program, next: found ?? undefined });
    }
    (options.exit ?? process.exit)();
    return true;
  }

  return {
    platform,
    lock: instance.lock,

    async openMain(wanted, rules) {
      const isEarly = engine !== undefined;
      const running = await (engine ?? startEngine(wanted));
      const opening = openWindows({
        connection: running.connection,
        origin,
        platform,
        region: system.region ?? null,
        localNetwork: options.grantLocalNetwork ?? false,
        hidesAddresses: !options.extraFlags?.some((flag) => flag.startsWith(ADDRESS_POLICY)),
        scripts,
        files: options.files,
        options: wanted,
        rules,
        screen,
        run,
      });
      opening.catch(() => {}); // `running.started` rejects with the reason
      await running.started;
      const opened = await opening;
      windows = opened;
      opened.main.on('closed', () => {
        screen.close();
        windows = undefined;
        engine = undefined;
        engineEnds = running.close();
      });
      // the page loads meanwhile
      if (isEarly) void takePlace(opened, wanted);
      const { main } = opened;
      return system.notify ? { ...main, notify: notifyBySystem(system.notify, main.notify) } : main;
    },
    async openViewer(wanted) {
      if (!engine) throw new Error('A viewer needs the main window');
      const viewer = await openViewer((await engine).connection, wanted);
      screen.newWindows?.letGo();
      return viewer;
    },
    displays,
    onDisplays(changed) {
      const ends = [watchDisplays(async () => (engine ? displays() : []), changed), screen.onOutputs(changed)];
      return () => {
        for (const end of ends) end();
      };
    },
    cursor: screen.cursor,
    hasScreen: screen.hasScreen,
    openScreen: screen.openScreen,
    displayOf: screen.displayOf,
    captureIds: screen.captureIds,
    follow: screen.follow,

    power: system.power,
    keepAwake: system.keepAwake,
    badge: system.badge,
    openOutside: system.openOutside,
    claimScheme: system.claimScheme,
    keys: system.keys,
    sayFailure: system.sayFailure,

    beforeQuit(allow) {
      allowQuit = allow;
    },
    quit: () => void quit(),
    async relaunch(args, next) {
      if (quitting) return false;
      restart = { args, next };
      return quit();
    },

    page() {
      if (!windows) throw new Error('No main window is open');
      return windows.page.session;
    },
    engine: async () => (await engine)?.pid,
  };
}
