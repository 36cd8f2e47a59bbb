import { execFileSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { copyFileSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

const ARCHIVE = /^Quendle-(\d+\.\d+\.\d+)-.+\.(tar\.gz|zip)$/;

/**
 * Puts the packages of one version where copies of the program look for them, and writes what has to be signed.
 *
 * @param {string} packages the folder in which they lie
 * @param {string} site becomes the root of the update server
 */
export function makeSite(packages, site) {
  const names = readdirSync(packages);
  const archives = names.filter((name) => ARCHIVE.test(name));
  const [version, another] = new Set(archives.map((name) => ARCHIVE.exec(name)[1]));
  if (!version || another) throw new Error(`${packages} holds the archives of ${version ? 'two versions' : 'none'}`);
  const place = join(site, 'apk/desktop', version);
  mkdirSync(place, { recursive: true });
  const files = archives.map((filename) => {
    copyFileSync(join(packages, filename), join(place, filename));
    const content = readFileSync(join(packages, filename));
    const sha256 = createHash('sha256').update(content).digest('hex');
    return { filename, version, sha256, bytes: content.length };
  });
  mkdirSync(join(site, 'downloads'), { recursive: true });
  writeFileSync(join(site, 'downloads/release.json'), JSON.stringify({ version, files }));
  // the bundle of macOS goes by the signature in it, which its maker adds before
  const bundle = archives.find((name) => name.includes('-macos-'));
  if (bundle) {
    const feed = join(site, 'downloads/updates/darwin/arm64');
    mkdirSync(feed, { recursive: true });
    writeFileSync(join(feed, 'RELEASES.json'), JSON.stringify({ version, url: `/apk/desktop/${version}/${bundle}` }));
  }
  makePackageList(packages, join(site, 'apt'));
}

/** The package manager of Debian asks here for newer versions. */
function makePackageList(packages, apt) {
  const names = readdirSync(packages).filter((name) => name.endsWith('.deb'));
  if (names.length === 0) return;
  mkdirSync(apt, { recursive: true });
  for (const name of names) copyFileSync(join(packages, name), join(apt, name));
  for (const [list, command] of [
    ['Packages', 'packages'],
    ['Release', 'release'],
  ]) {
    writeFileSync(join(apt, list), execFileSync('apt-ftparchive', [command, '.'], { cwd: apt }));
  }
}
