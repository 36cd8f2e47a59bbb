import { mkdir, readdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { type Clock, pause } from '../../../lib/flow/clock.ts';
import { type DownloadNeeds, downloadArchive, fetchManifestFile, isArchive } from './download.ts';
import { createSelfUpdater, type UpdateSource } from './self-updater.ts';
import {
  isOlder,
  keepCopy,
  placeBeside,
  removeCopy,
  removeOldCopies,
  type StagedCopy,
  stageCopy,
} from './staged-copy.ts';
import { backupOf, prepareSwap } from './swap-windows.ts';
import {
  archiveUrl,
  desktopUpdate,
  MANIFESTS,
  type ThisCopy,
  Unverified,
  type Update,
  verifyManifest,
} from './update-manifest.ts';
import type { Updater, UpdaterNeeds } from './updater.ts';

export type ArchiveNeeds = DownloadNeeds &
  ThisCopy & {
    readonly clock: Clock;
    /** The folder in which the program is installed, which may be another one than it runs from. */
    readonly installed: string;
    /** A folder of the profile, for archives on their way. */
    readonly updatesFolder: string;
    readonly origin: string;
    readonly keys: readonly string[];
    log(error: unknown): void;
  };

/** On every release there is a moment when the manifest is new and its signature still the old one. */
const RELEASE_MS = 60_000;

/**
 * For a copy that replaces itself: fetches what was signed for it, unpacks it beside the installed folder, and lets it run
 * from there. The new version then takes the installed place by itself, so one that does not start replaces nothing.
 */
export function createArchiveUpdater(needs: ArchiveNeeds & UpdaterNeeds): Updater {
  const { clock, notify, log, relaunch } = needs;
  return createSelfUpdater({ clock, notify, log, relaunch, source: signedArchives(needs) });
}

function signedArchives(needs: ArchiveNeeds): UpdateSource<Update, StagedCopy> {
  const { clock, installed, updatesFolder, origin, keys, platform, arch, currentVersion, log } = needs;
  const place = placeBeside(installed, updatesFolder);
  const tidyUp = async () => {
    await removeOldCopies(place, currentVersion, clock.nowMs());
    if (platform === 'win32') await rm(backupOf(installed), { recursive: true, force: true });
  };

  async function fetchSigned(): Promise<Uint8Array | null> {
    const address = `${origin}/${MANIFESTS.desktop}`;
    const files = [address, `${address}.sig`].map((each) => fetchManifestFile(each, needs));
    const [manifest, signature] = (await Promise.all(files)) as [Uint8Array, Uint8Array];
    return verifyManifest(MANIFESTS.desktop, manifest, signature, keys) ? manifest : null;
  }

  /**
   * Removes archives of versions that are offered no longer. The others stay until they run: else a person whose page hangs, and who
   * closes the program again and again, would never have a newer version whole.
   */
  async function keepArchive(offered: string | undefined): Promise<void> {
    const names = await readdir(updatesFolder).catch(() => []); // nothing was fetched yet
    const old = names.filter((name) => name.startsWith('Quendle-') && name !== offered);
    await Promise.all(old.map((name) => rm(join(updatesFolder, name), { force: true })));
  }

  /** Another profile may have brought the installed folder this far in the meantime: then a restart is enough. */
  const isInstalled = async (version: string) => !(await isOlder(installed, version));

  return {
    tidyUp,
    checkEveryMs: 3_600_000,
    async find() {
      const manifest = (await fetchSigned()) ?? (await pause(clock, RELEASE_MS).then(fetchSigned));
      if (!manifest) throw new Unverified('update manifest signature did not verify');
      const update = desktopUpdate(manifest, needs);
      await keepArchive(update?.filename);
      return update;
    },
    async fetch(update) {
      const { version, filename } = update;
      await mkdir(updatesFolder, { recursive: true, mode: 0o700 });
      const archive = join(updatesFolder, filename);
      if (!(await isArchive(archive, update))) {
        await downloadArchive(archiveUrl(origin, version, filename), archive, update, needs);
      }
      try {
        return await stageCopy(archive, { version, platform, arch }, place);
      } catch (error) {
        await rm(archive, { force: true });
        throw error;
      }
    },
    async stands(copy) {
      return (await keepCopy(installed, copy, clock.nowMs())) || isInstalled(copy.version);
    },
    remove: ({ top }) => removeCopy(installed, top),
    async next({ version, program }) {
      if (await isInstalled(version)) return void (await tidyUp().catch(log));
      return platform === 'win32' ? prepareSwap(installed, program, updatesFolder) : program;
    },
  };
}
