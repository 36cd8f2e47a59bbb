// first of all, so that no other user has time to read the arguments
import './hide-arguments.mjs';

import { mkdir } from 'node:fs/promises';
import { homedir } from 'node:os';
import { resolve } from 'node:path';
import { isSea } from 'node:sea';
import { setTimeout as pause } from 'node:timers/promises';
import { isRecord } from '../../lib/check.ts';
import { ORIGIN } from '../../lib/config/endpoints.ts';
import { chooseHosting } from './call-relay/choose-hosting.ts';
import { bundleOf, findInstalledCopy } from './installed-copy.ts';
import { readLocalServices, withLinkEngine } from './local-services.ts';
import { logFailure } from './log-failure.ts';
import { profileFolder } from './profile-folder.ts';
import { filesIn, filesInExecutable, readText } from './program-files.ts';
import { shareAreaMode } from './share-area-mode.ts';
import { createChromiumShell } from './shell/chromium/chromium-shell.ts';
import { startDesktop } from './start-desktop.ts';
import { chooseUpdater } from './updates/choose-updater.ts';
import { readRequirement } from './updates/macos-updater.ts';
import { takePlace } from './updates/take-place.ts';

/** How long the person's desktop may take to show why the program did not open. */
const SAYS_WITHIN_MS = 5000;

/**
 * The folder of a development build, in which this file is `desktop/main.js`. An installed program has it in its one executable.
 */
const built = resolve(import.meta.dirname, '..');
const files = isSea() ? filesInExecutable : filesIn(built);

async function main(): Promise<void> {
  const { env, platform } = process;
  const args = process.argv.slice(2);
  const about: unknown = JSON.parse(await readText(files, 'package.json'));
  const { version: given, packaged, updates: settings } = isRecord(about) ? about : {};
  const version = String(given);
  const copy = packaged === true ? await findInstalledCopy(process.execPath) : undefined;
  const requirement = copy && platform === 'darwin' ? await readRequirement(bundleOf(copy)) : null;
  const testProfile = copy ? undefined : env.QUENDLE_DESKTOP_TEST_PROFILE;
  const automated = testProfile !== undefined;
  const profile = testProfile ?? profileFolder({ args, env, platform, home: homedir() });
  const services =
    !copy && env.QUENDLE_DESKTOP_SERVICES ? await readLocalServices(env.QUENDLE_DESKTOP_SERVICES) : undefined;

  if (platform === 'win32') {
    // child processes keep their working folder in use, and Windows could not replace the installed one by an update
    await mkdir(profile, { recursive: true });
    process.chdir(profile);
  }

  const shell = createChromiumShell({
    platform,
    profile,
    origin: ORIGIN,
    files,
    icon: copy ? resolve(copy.folder, 'resources/icon.png') : resolve(built, 'web/pwa-512x512.png'),
    installed: copy,
    headless: automated,
    grantLocalNetwork: automated || services !== undefined,
    ...(services && { trustedCertificate: services.certificate, localNames: services.names }),
  });

  const folder = copy ? resolve(copy.folder, 'resources') : built;
  const isInstalled = copy !== undefined;
  const area = shareAreaMode({ platform, env, packaged: isInstalled });
  const [hosting, hasScreen] = await Promise.all([
    chooseHosting({ env, packaged: isInstalled, files, folder, profile, keys: shell.keys }),
    shell.hasScreen(),
  ]);

  /** The program that was left for this update waits, and opens the old version when this one ends before it stands. */
  let isWaitedFor = copy?.unpacked !== undefined;
  const tellWaiting = () => process.send?.('open', undefined, undefined, () => {}); // it may have ended meanwhile

  async function failed(error: unknown): Promise<void> {
    logFailure('Desktop startup failed', error);
    const sentence = error instanceof Error ? error.message.split('\n')[0] : undefined;
    if (copy && !isWaitedFor && sentence) {
      const said = shell.sayFailure(sentence).catch((problem: unknown) => logFailure('Notice', problem));
      await Promise.race([said, pause(SAYS_WITHIN_MS)]);
    }
    process.exit(1);
  }

  const started = await startDesktop({
    shell,
    version,
    files: services?.linkEngine ? withLinkEngine(files, services.linkEngine) : files,
    folder,
    profile,
    args,
    environment: env.XDG_CURRENT_DESKTOP,
    failed,
    endpoints: services?.endpoints,
    ...(hosting && { hosting }),
    automated,
    shareArea: area === 'preview' || (area && hasScreen) ? area : undefined,
    installed: copy && {
      async windowStands() {
        try {
          await takePlace(copy, version);
        } catch (error) {
          if (copy.unpacked) throw error;
          logFailure('Desktop update failed', error);
        }
        // the old version is gone from here on, so nothing is won by waiting for the page, which may hang
        if (isWaitedFor) tellWaiting();
        isWaitedFor = false;
      },
      updates: (notify, argsOfNext) =>
        chooseUpdater({
          copy,
          profile,
          settings,
          requirement,
          currentVersion: version,
          notify,
          relaunch: (next) => shell.relaunch(argsOfNext, next),
        }),
    },
  }).catch(failed);
  if (!started) return void shell.quit();
  // others that started this process with a channel wait for the page
  tellWaiting();
}

// A message that the engine did not take is no reason to close the window, in which the person may have a draft.
process.on('unhandledRejection', (error) => logFailure('Desktop', error));
main().catch((error: unknown) => {
  logFailure('Desktop startup failed', error);
  process.exit(1);
});
