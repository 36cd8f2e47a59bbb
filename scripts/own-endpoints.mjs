import { existsSync, readFileSync } from 'node:fs';
import { resolve } from 'node:path';
import { runnerImport } from 'vite';

const root = resolve(import.meta.dirname, '..');

/**
 * What `endpoints.json` in the root names: the addresses of the group or publisher that hands the program out. Null where there
 * is no such file. A mistake in it ends this process with a sentence: such a build would lead people elsewhere.
 *
 * @returns {Promise<import('../lib/config/read-endpoints.ts').EndpointsFile | null>}
 */
export async function readOwnEndpoints() {
  const path = resolve(root, 'endpoints.json');
  if (!existsSync(path)) return null;
  const { module } = await runnerImport(resolve(root, 'lib/config/read-endpoints.ts'), { configFile: false });
  let file;
  try {
    file = JSON.parse(readFileSync(path, 'utf8'));
  } catch (error) {
    stop(`It is no JSON: ${error.message}`);
  }
  const mistake = module.mistakeInEndpoints(file);
  if (mistake) stop(mistake);
  return file;
}

function stop(sentence) {
  console.error(`endpoints.json: ${sentence}`);
  process.exit(1);
}
