import { createHash } from 'node:crypto';
import { existsSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

/**
 * What is built from which sources. The mark lies among what was built, so that it goes with it.
 *
 * @typedef {{ root: string, sources: string[], mark: string }} Product
 */

/** @param {Product} product */
export function isUpToDate(product) {
  return existsSync(product.mark) && readFileSync(product.mark, 'utf8') === stateOf(product);
}

/**
 * @param {Product} product
 * @param {() => Promise<unknown>} build
 */
export async function buildAndMark(product, build) {
  const state = stateOf(product); // as it was before: what changes meanwhile may be missing
  rmSync(product.mark, { force: true });
  await build();
  writeFileSync(product.mark, state);
}

/** Names, sizes and times of all files, in one short text. */
function stateOf({ root, sources }) {
  const hash = createHash('sha256');
  const paths = sources.map((source) => join(root, source)).filter((path) => existsSync(path));
  for (const path of paths) {
    const inside = statSync(path).isDirectory() ? readdirSync(path, { recursive: true }).sort() : [];
    for (const file of [path, ...inside.map((name) => join(path, name))]) {
      const { size, mtimeMs } = statSync(file);
      hash.update(`${file} ${size} ${mtimeMs}\n`);
    }
  }
  return hash.digest('hex');
}
