import { join } from 'node:path';

const SOURCES = [
  'app',
  'desktop',
  'lib',
  'obrin-login',
  'plosket',
  'web',
  'endpoints.json',
  'scripts/build.mjs',
  'package-lock.json',
];

/**
 * How the program is built with these settings. One with private groups has a folder of its own, beside the one that is shipped.
 *
 * @param {string} root
 * @param {NodeJS.ProcessEnv} [settings]
 */
export function programBuild(root, settings = process.env) {
  const hasPrivateGroups = settings.MLS_INVITATION_PROFILE === 'admin2' || settings.BROWSER_MLS_PREVIEW === 'true';
  const folder = hasPrivateGroups ? 'dist/private-groups' : 'dist';
  const mark = join(root, folder, 'built-from');
  return { hasPrivateGroups, folder, product: { root, sources: SOURCES, mark, build: ['scripts/build.mjs'] } };
}
