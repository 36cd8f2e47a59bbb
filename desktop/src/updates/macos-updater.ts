/*
 * Supplies the macOS part of a program that replaces itself, while `createSelfUpdater` keeps the
 * schedule and the state and calls the source built here. `find` turns the feed into an offer,
 * `fetch` unpacks and judges it beside the installed bundle, and `next` renames it into the
 * installed place. What the feed says of a version counts only once the signature and the version
 * inside the bundle agree with it.
 */
import { execFile } from 'node:child_process';
import { rename, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { isRecord } from '../../../lib/check.ts';
import type { Clock } from '../../../lib/flow/clock.ts';
import { type DownloadNeeds, download, fetchManifestFile } from './download.ts';
import { createSelfUpdater, type UpdateSource } from './self-updater.ts';
import { addCopy, keepCopy, placeBeside, removeCopy, removeOldCopies, type StagedCopy } from './staged-copy.ts';
import { compareVersions, MAX_ARCHIVE_BYTES, Unverified } from './update-manifest.ts';
import type { Updater, UpdaterNeeds } from './updater.ts';

/** Runs a program of the system and gives what it writes. */
export type Run = (command: string, args: readonly string[]) => Promise<{ readonly stdout: string }>;

export type BundleNeeds = DownloadNeeds & {
  readonly clock: Clock;
  readonly currentVersion: string;
  /** The installed `Quendle.app`. */
  readonly bundle: string;
  /** The folder of the profile for updates. */
  readonly updatesFolder: string;
  readonly requirement: string;
  readonly origin: string;
  readonly run?: Run;
};

type Offer = { readonly version: string; readonly url: string };

const FEED = 'downloads/updates/darwin/arm64/RELEASES.json';
const CODESIGN = '/usr/bin/codesign';

/** What the maker's signature demands of every later version. Null for a bundle without a signature, which gets no updates. */
export async function readRequirement(bundle: string, run: Run = promisify(execFile)): Promise<string | null> {
  // A failing codesign counts as empty output, which matches nothing below and so gives null.
  const { stdout } = await run(CODESIGN, ['-d', '-r-', bundle]).catch(() => ({ stdout: '' }));
  // The requirement may follow other lines, hence the `m` flag. From `designated => anchor apple
  // generic` this takes `anchor apple generic`.
  return /^designated => (.+)$/m.exec(stdout)?.[1] ?? null;
}

export function createDesktopUpdater(needs: BundleNeeds & UpdaterNeeds): Updater {
  const { clock, notify, log, relaunch } = needs;
  return createSelfUpdater({ clock, notify, log, relaunch, source: signedBundles(needs) });
}

function signedBundles(needs: BundleNeeds): UpdateSource<Offer, StagedCopy> {
  const { clock, bundle, updatesFolder, requirement, origin, currentVersion, run = promisify(execFile) } = needs;
  const place = placeBeside(bundle, updatesFolder);
  const previous = `${bundle}.previous`;

  async function find(): Promise<Offer | null> {
    const feed: unknown = JSON.parse(new TextDecoder().decode(await fetchManifestFile(`${origin}/${FEED}`, needs)));
    const { version, url } = isRecord(feed) ? feed : {};
    // A path such as `/Quendle.zip` is resolved against the origin. An absolute address keeps its
    // own origin and is refused below when that differs.
    const address = typeof url === 'string' && URL.canParse(url, origin) ? new URL(url, origin) : null;
    if (typeof version !== 'string' || address?.origin !== new URL(origin).origin) throw new Error('malformed feed');
    return compareVersions(version, currentVersion) > 0 ? { version, url: address.href } : null;
  }

  /** The feed has no signature, so a server could offer an old version, signed well, as a new one. */
  async function judge(path: string, version: string): Promise<void> {
    const plist = join(path, 'Contents/Info.plist');
    try {
      // codesign exits with an error when the signature is broken or does not meet the
      // requirement. `run` then rejects, and the empty catch leads on to the throw at the end.
      await run(CODESIGN, ['--verify', '--deep', '--strict', `-R=${requirement}`, path]);
      const { stdout } = await run('/usr/bin/plutil', ['-extract', 'CFBundleShortVersionString', 'raw', plist]);
      // A bundle that calls itself 0.1.206 but was offered as 0.1.208 falls through to the same
      // error.
      if (stdout.trim() === version) return;
    } catch {}
    throw new Unverified('the update did not pass validation');
  }

  return {
    checkEveryMs: 600_000,
    async tidyUp() {
      await removeOldCopies(place, currentVersion, clock.nowMs());
      await rm(previous, { recursive: true, force: true });
    },
    find,
    async fetch({ version, url }) {
      // `addCopy` gives the folder its final name only when this callback resolves, and removes
      // the folder when it rejects. So a bundle that fails in `judge` never becomes a copy that
      // `next` could install.
      const top = await addCopy(place, version, async (folder) => {
        const archive = join(folder, 'Quendle.zip');
        await download(url, archive, MAX_ARCHIVE_BYTES, needs);
        await run('/usr/bin/ditto', ['-x', '-k', archive, folder]);
        await rm(archive);
        await judge(join(folder, 'Quendle.app'), version);
      });
      return { version, top, program: join(top, 'Quendle.app') };
    },
    stands: (copy) => keepCopy(bundle, copy, clock.nowMs()),
    remove: ({ top }) => removeCopy(bundle, top),
    async next({ program }) {
      // A folder cannot be renamed onto one that has files in it, so an earlier `.previous` has to
      // go first.
      await rm(previous, { recursive: true, force: true });
      await rename(bundle, previous);
      try {
        await rename(program, bundle);
      } catch (error) {
        // Nothing stands at the installed path at this point, so the old bundle goes back before
        // the error is passed on.
        await rename(previous, bundle);
        throw error;
      }
      return undefined;
    },
  };
}
