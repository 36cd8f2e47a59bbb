/*
 * Decides once, from the kind of copy, the platform and the built-in settings, which updater the
 * program gets. The order of the checks matters: a packaged copy is dealt with first and needs no
 * settings, then comes macOS on arm64, then a copy that can replace its own folder. What fits none
 * of these gets `noUpdates`.
 */
import { accessSync, constants } from 'node:fs';
import { dirname, join } from 'node:path';
import { isRecord } from '../../../lib/check.ts';
import { systemClock } from '../../../lib/flow/clock.ts';
import { bundleOf, type InstalledCopy, readPackageVersion } from '../installed-copy.ts';
import { logFailure } from '../log-failure.ts';
import { createArchiveUpdater } from './archive-updater.ts';
import { createDesktopUpdater } from './macos-updater.ts';
import { createPackageUpdater } from './package-updater.ts';
import { archiveFor, type ThisCopy } from './update-manifest.ts';
import { noUpdates, type Updater, type UpdaterNeeds } from './updater.ts';

type UpdaterChoice = Omit<UpdaterNeeds, 'log'> & {
  readonly copy: InstalledCopy;
  readonly currentVersion: string;
  readonly profile: string;
  /** The update settings that were built into this copy. */
  readonly settings: unknown;
  /** On macOS, what the bundle's signature demands of later versions. */
  readonly requirement: string | null;
};

const log = (error: unknown) => logFailure('Desktop update failed', error);

/** Each form in which the program is installed has its own way of being updated. */
export function chooseUpdater(choice: UpdaterChoice): Updater {
  const { copy, currentVersion, requirement, notify, relaunch } = choice;
  const { platform, arch } = process;
  const { folder } = copy;
  const clock = systemClock;
  if (copy.isPackage) {
    // A function and not a value, so the version on disk can be read again later and compared with
    // the one that is running.
    const installedVersion = () => readPackageVersion(folder);
    return createPackageUpdater({ clock, currentVersion, installedVersion, notify, log, relaunch });
  }
  const updatesFolder = join(choice.profile, 'updates');
  const trusted = readSettings(choice.settings);
  // If one of these is missing, the choice goes on below instead of ending here. This updater is
  // given the signature's requirement, where the archive updater is given the release keys.
  if (platform === 'darwin' && arch === 'arm64' && requirement && trusted) {
    const bundle = bundleOf(copy);
    const { origin } = trusted;
    return createDesktopUpdater({
      clock,
      fetch,
      currentVersion,
      bundle,
      updatesFolder,
      requirement,
      origin,
      notify,
      log,
      relaunch,
    });
  }
  if (!trusted || !canReplaceItself(folder, { platform, arch, currentVersion })) return noUpdates;
  return createArchiveUpdater({
    clock,
    fetch,
    currentVersion,
    platform,
    arch,
    installed: folder,
    updatesFolder,
    origin: trusted.origin,
    keys: trusted.keys,
    notify,
    log,
    relaunch,
  });
}

/** Null in a copy that trusts no release key. */
function readSettings(value: unknown): { readonly origin: string; readonly keys: readonly string[] } | null {
  // Anything that is not a record is read as an empty one, so missing settings lead to null and
  // not to an exception.
  const { origin, keys } = isRecord(value) ? value : {};
  return typeof origin === 'string' && Array.isArray(keys) && keys.length > 0 ? { origin, keys } : null;
}

function canReplaceItself(folder: string, { platform, arch, currentVersion }: ThisCopy): boolean {
  if (!archiveFor(platform, arch, currentVersion)) return false;
  try {
    // The parent folder has to be writable too, because the new version is unpacked beside the
    // installed one. `accessSync` throws at the first path that is not, for example in a folder
    // that belongs to the administrator.
    for (const path of [folder, dirname(folder)]) accessSync(path, constants.W_OK);
    return true;
  } catch {
    return false;
  }
}
