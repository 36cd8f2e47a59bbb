import { execFile } from 'node:child_process';
import { access, mkdir, rename, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { isRecord } from '../../../lib/check.ts';
import type { Clock } from '../../../lib/flow/clock.ts';
import { type DownloadNeeds, download, fetchManifestFile } from './download.ts';
import { createSelfUpdater, type UpdateSource } from './self-updater.ts';
import { compareVersions, MAX_ARCHIVE_BYTES, Unverified } from './update-manifest.ts';
import type { Updater, UpdaterNeeds } from './updater.ts';

/** Runs a program of the system and gives what it writes. */
export type Run = (command: string, args: readonly string[]) => Promise<{ readonly stdout: string }>;

export type BundleNeeds = DownloadNeeds & {
  readonly clock: Clock;
  readonly currentVersion: string;
  /** The installed `Quendle.app`. */
  readonly bundle: string;
  readonly requirement: string;
  readonly origin: string;
  readonly run?: Run;
};

type Bundle = { readonly version: string; readonly path: string };

const FEED = 'downloads/updates/darwin/arm64/RELEASES.json';
const CODESIGN = '/usr/bin/codesign';

/** What the maker's signature demands of every later version. Null for a bundle that nobody signed: it gets no updates. */
export async function readRequirement(bundle: string, run: Run = promisify(execFile)): Promise<string | null> {
  const { stdout } = await run(CODESIGN, ['-d', '-r-', bundle]).catch(() => ({ stdout: '' }));
  return /^designated => (.+)$/m.exec(stdout)?.[1] ?? null;
}

export function createDesktopUpdater(needs: BundleNeeds & UpdaterNeeds): Updater {
  const { clock, notify, log, relaunch } = needs;
  return createSelfUpdater({ clock, notify, log, relaunch, source: signedBundles(needs) });
}

function signedBundles(needs: BundleNeeds): UpdateSource<Bundle> {
  const { bundle, requirement, origin, currentVersion, run = promisify(execFile) } = needs;
  const [folder, previous] = [`${bundle}.update`, `${bundle}.previous`];
  const path = join(folder, 'Quendle.app');

  async function findUpdate() {
    const feed: unknown = JSON.parse(new TextDecoder().decode(await fetchManifestFile(`${origin}/${FEED}`, needs)));
    const { version, url } = isRecord(feed) ? feed : {};
    const address = typeof url === 'string' && URL.canParse(url, origin) ? new URL(url, origin) : null;
    if (typeof version !== 'string' || address?.origin !== new URL(origin).origin) throw new Error('malformed feed');
    return compareVersions(version, currentVersion) > 0 ? { version, url: address.href } : null;
  }

  /** Nobody signs the feed: so an old version, signed well, could be offered as a new one. */
  async function judge(version: string): Promise<void> {
    const plist = join(path, 'Contents/Info.plist');
    try {
      await run(CODESIGN, ['--verify', '--deep', '--strict', `-R=${requirement}`, path]);
      const { stdout } = await run('/usr/bin/plutil', ['-extract', 'CFBundleShortVersionString', 'raw', plist]);
      if (stdout.trim() === version) return;
    } catch {}
    throw new Unverified('the update did not pass validation');
  }

  return {
    checkEveryMs: 600_000,
    async tidyUp() {
      for (const old of [folder, previous]) await rm(old, { recursive: true, force: true });
    },
    async fetch(found) {
      const update = await findUpdate();
      if (!update) return null;
      found(update.version);
      const archive = join(folder, 'Quendle.zip');
      await rm(folder, { recursive: true, force: true });
      await mkdir(folder);
      try {
        await download(update.url, archive, MAX_ARCHIVE_BYTES, needs);
        await run('/usr/bin/ditto', ['-x', '-k', archive, folder]);
        await rm(archive);
        await judge(update.version);
      } catch (error) {
        await rm(folder, { recursive: true, force: true });
        throw error;
      }
      return { version: update.version, path };
    },
    stands: () =>
      access(path).then(
        () => true,
        () => false,
      ),
    async next() {
      await rm(previous, { recursive: true, force: true });
      await rename(bundle, previous);
      try {
        await rename(path, bundle);
      } catch (error) {
        await rename(previous, bundle);
        throw error;
      }
      return undefined;
    },
  };
}
