import { cpSync, rmSync } from 'node:fs';
import { join, relative } from 'node:path';

/** Where links lead that stand beside the pages as they are built. */
const PAGES = { 'j/plosket/index.html': 'plosket/embedded/index.html', n: 'n' };

/**
 * A folder that a plain web server shows as it is, from the top of its host: then links open in any browser.
 *
 * @param {{ root: string, version: string, out: string }} options `dist` was built in `root`
 * @returns {string} the folder
 */
export function makeWebFolder({ root, version, out }) {
  const built = join(root, 'dist/web');
  const folder = join(out, `Quendle-${version}-web`);
  rmSync(folder, { recursive: true, force: true });
  const filter = (file) => !file.endsWith('.map') && relative(built, file) !== PAGES.n;
  cpSync(built, join(folder, 'j'), { recursive: true, filter });
  for (const [place, page] of Object.entries(PAGES)) {
    cpSync(join(built, page), join(folder, place), { recursive: true });
  }
  return folder;
}
